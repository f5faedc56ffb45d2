import { createRPCController } from '#shared/rpc.ts'

import {
  createConversation,
  deleteConversation,
  ensureConversationSession,
  getConversations,
  getConversationsForTask,
  renameConversation,
  touchConversation,
} from './conversations.ts'

export const conversationController = createRPCController({
  getConversations,
  getConversationsForTask,
  createConversation,
  deleteConversation,
  renameConversation,
  touchConversation,
  ensureConversationSession,
})

import { createRPCController } from '#shared/rpc.ts'

import {
  createConversation,
  deleteConversation,
  ensureConversationSession,
  getConversations,
  getConversationsForTask,
  noteAgentState,
  renameConversation,
  touchConversation,
} from './conversations.ts'

export const conversationController = createRPCController({
  getConversations,
  getConversationsForTask,
  createConversation,
  deleteConversation,
  noteAgentState,
  renameConversation,
  touchConversation,
  ensureConversationSession,
})

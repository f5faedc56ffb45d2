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
} from '../../workspace/conversations/index.ts'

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

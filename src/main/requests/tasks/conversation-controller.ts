import { createRPCController } from '#shared/rpc.ts'

import {
  allowConversation,
  createConversation,
  deleteConversation,
  ensureConversationSession,
  getAgentStates,
  getConversations,
  getConversationsForTask,
  noteAgentState,
  renameConversation,
  restConversations,
  touchConversation,
} from '../../workspace/conversations/index.ts'

export const conversationController = createRPCController({
  getAgentStates,
  getConversations,
  getConversationsForTask,
  createConversation,
  deleteConversation,
  noteAgentState,
  renameConversation,
  touchConversation,
  ensureConversationSession,
  allowConversation,
  restConversations,
})

export { conversationEvents } from './conversation-events.ts'
export {
  createConversation,
  deleteConversation,
  ensureConversationSession,
  getConversations,
  getConversationsForTask,
  noteAgentState,
  renameConversation,
  touchConversation,
} from './conversations.ts'

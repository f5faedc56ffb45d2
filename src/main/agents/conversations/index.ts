export { conversationController } from './controller.ts'
export { type ConversationEvents, conversationEvents } from './conversation-events.ts'
export { mapConversationRowToConversation } from './conversation-row.ts'
export { createConversation, setTaskResolver } from './conversations.ts'

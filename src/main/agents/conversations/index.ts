export { type ConversationEvents, conversationEvents } from './conversation-events.ts'

export { ConversationLogo } from './conversation-logo.tsx'
export { startNewConversation } from './new-conversation.ts'

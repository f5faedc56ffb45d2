export { ConversationManagerStore } from './conversation-manager-store.ts'
export { type ConversationStatus, ConversationStore } from './conversation-store.ts'
export {
  capitalizeProviderId,
  formatConversationTitleForDisplay,
  nextDefaultConversationTitle,
  parseDefaultTitleIndex,
} from './titles.ts'

export { agentReports } from './agent-reports.ts'
export { ConversationManagerStore, mostUrgentStatus } from './conversation-manager-store.ts'
export { ConversationStore } from './conversation-store.ts'
export { initSoundPlayer } from './sound-player.ts'
export {
  capitalizeProviderId,
  formatConversationTitleForDisplay,
  nextDefaultConversationTitle,
  parseDefaultTitleIndex,
} from './titles.ts'

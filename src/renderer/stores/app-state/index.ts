export { appState } from './app-state.ts'
export { applyHistoryEntry } from './apply-history-entry.ts'
export {
  getPrSyncStore,
  getProjectManagerStore,
  getProjectSettingsStore,
  getProjectStore,
  getRegisteredTaskData,
  getRepositoryStore,
  getTaskGitStore,
  getTaskManagerStore,
  getTaskStore,
  getTaskView,
} from './accessors.ts'
export { taskViewKind } from './task-view-kind.ts'

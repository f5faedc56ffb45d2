export { appState, type AppState } from './app-state.ts'
export { applyHistoryEntry } from './apply-history-entry.ts'
export {
  asMounted,
  asProvisioned,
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
  mountedProjectData,
  projectDisplayName,
  taskAgentStatus,
  taskDisplayName,
} from './accessors.ts'

export { makeTab, type BrowserTab } from './browser-tab.ts'
export {
  TaskViewStore,
  type FileRendererKind,
  type SavedTaskView,
  type TaskRegion,
  type TaskSidebarTab,
  type TaskViewResources,
  type TaskViewSnapshot,
} from './task-view-store.ts'
export { TerminalTabViewStore, type TerminalTabsSnapshot } from './terminal-tab-view-store.ts'

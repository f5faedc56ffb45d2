export { makeTab, type BrowserTab } from './browser-tab.ts'
export {
  TaskViewStore,
  type FileRendererKind,
  type SavedTaskView,
  type TaskRegion,
  type TaskSidebarTab,
} from './task-view-store.ts'

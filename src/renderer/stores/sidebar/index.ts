export { SidebarStore, type PinnedSidebarEntry, type SidebarListRow, type SidebarSnapshot } from './sidebar-store.ts'
export { compareSidebarTasks, getSortInstant, type TaskSortBy } from './task-order.ts'

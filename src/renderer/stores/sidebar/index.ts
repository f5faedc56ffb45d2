export { SidebarStore, type SidebarListRow } from './sidebar-store.ts'
export { compareSidebarTasks, getSortInstant, type TaskSortBy } from './task-order.ts'

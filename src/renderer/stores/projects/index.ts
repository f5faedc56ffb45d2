export {
  ProjectTaskListViewStore,
  ProjectViewStore,
  type ProjectView,
  type ProjectViewSnapshot,
  type TaskListTab,
} from './project-view-store.ts'

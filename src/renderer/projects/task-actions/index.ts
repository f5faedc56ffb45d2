export { askToEndWork, describeWorkToEnd } from './agents-at-work.ts'
export {
  askToArchiveTasks,
  askToDeleteTask,
  askToDeleteTasks,
  openTask,
  restoreTask,
  setTaskPinned,
} from './task-actions.ts'
export { TaskMenu } from './task-menu.tsx'

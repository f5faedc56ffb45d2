export { archiveTask, askToDeleteTasks, openTask, restoreTask } from './task-actions.ts'
export { TaskMenu } from './task-menu.tsx'

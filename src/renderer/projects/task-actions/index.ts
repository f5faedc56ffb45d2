export { openTask } from './task-actions.ts'
export { TaskMenu } from './task-menu.tsx'

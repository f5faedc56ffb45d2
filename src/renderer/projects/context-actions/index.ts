export { buildTaskContextActions, type TaskContextAction } from './context-actions.ts'

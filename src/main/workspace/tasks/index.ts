export { type TaskEvents, taskEvents } from './task-events.ts'

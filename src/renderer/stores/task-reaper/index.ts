export { taskReaper } from './task-reaper.ts'

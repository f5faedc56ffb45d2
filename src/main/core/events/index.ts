export { createMainAdapter, events, outputBacklog, whenOutputDrained } from './events.ts'

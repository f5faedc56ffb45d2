export { createMainAdapter, events, onPageGone, outputBacklog, whenOutputDrained } from './events.ts'

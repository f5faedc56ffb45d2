export { events, onPageGone, outputBacklog, whenOutputDrained } from './events.ts'

export { BackgroundWrites, findUnstored, storeWaitingNow } from './background-writes.ts'

export { PrStore, type TaskWithPrs } from './pr-store.ts'
export { getPrNumber, selectCurrentPr } from './pull-request.ts'

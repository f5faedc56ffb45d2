export { PrStore, type TaskWithPrs } from './pr-store.ts'
export { getPrNumber, isForkPr, selectCurrentPr } from './pull-request.ts'

export { PrStore, type TaskWithPrs } from './pr-store.ts'
export { getPrNumber, isForkPr, pullRequestErrorMessage, selectCurrentPr } from './pull-request.ts'

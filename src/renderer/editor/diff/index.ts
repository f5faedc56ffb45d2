export { useMergeBase } from './use-merge-base.ts'

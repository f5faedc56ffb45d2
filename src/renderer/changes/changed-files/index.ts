export { usePrefetchDiffModels } from './use-prefetch-diff-models.ts'
export { VirtualizedChangesList } from './virtualized-changes-list.tsx'

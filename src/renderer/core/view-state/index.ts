export { snapshotRegistry } from './snapshot-registry.ts'
export { viewStateCache } from './view-state-cache.ts'

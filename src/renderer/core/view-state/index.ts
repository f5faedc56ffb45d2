export { snapshotRegistry, type SnapshotRegistry } from './snapshot-registry.ts'
export { viewStateCache } from './view-state-cache.ts'

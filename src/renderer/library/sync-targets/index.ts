export { SyncTargets } from './sync-targets.tsx'

export { listProjects } from './list-projects.ts'
export { SyncTargets } from './sync-targets.tsx'

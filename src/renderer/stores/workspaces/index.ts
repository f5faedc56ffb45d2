export { workspaceRegistry } from './workspace-registry.ts'
export type { WorkspaceStore, WorkspaceTask } from './workspace-store.ts'

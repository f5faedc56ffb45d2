export { workspaceRegistry, type WorkspaceRegistryStore } from './workspace-registry.ts'
export type { WorkspaceOptions, WorkspaceStore, WorkspaceTask } from './workspace-store.ts'

export type { ProjectCreationRequest, ProjectKind } from './add-project.ts'
export type { MountedProject } from './mounted-project.ts'
export { PrSyncStore } from './pr-sync-store.ts'
export { ProjectManagerStore } from './project-manager-store.ts'
export {
  asMounted,
  createUnmountedProject,
  createUnregisteredProject,
  isMountedProject,
  isUnmountedProject,
  isUnregisteredProject,
  mountedProjectData,
  projectDisplayName,
  ProjectStore,
  type ProjectMode,
} from './project-store.ts'
export { projectViewKind, unmountedMountErrorMessage, type ProjectViewKind } from './project-view-kind.ts'
export {
  ProjectTaskListViewStore,
  ProjectViewStore,
  type ProjectView,
  type ProjectViewSnapshot,
  type TaskListTab,
} from './project-view-store.ts'

export type { ProjectCreationRequest, ProjectKind } from './add-project.ts'
export type { MountedProject } from './mounted-project.ts'

export { ProjectManagerStore } from './project-manager-store.ts'
export { asMounted, isMountedProject, mountedProjectData, ProjectStore } from './project-store.ts'
export { projectViewKind, unmountedMountErrorMessage } from './project-view-kind.ts'
export { ProjectTaskListViewStore, type ProjectView, type TaskListTab } from './project-view-store.ts'

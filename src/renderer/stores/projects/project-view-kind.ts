import type { ProjectStore } from './project-store.ts'

export type ProjectViewKind =
  | 'missing'
  | 'creating'
  | 'bootstrapping'
  | 'path_not_found'
  | 'ssh_disconnected'
  | 'mount_error'
  | 'idle_unmounted'
  | 'ready'

/** Returns which screen to show for a project. */
export function projectViewKind(project: ProjectStore | undefined): ProjectViewKind {
  if (!project) return 'missing'
  if (project.state === 'unregistered') return 'creating'
  if (project.state === 'mounted') return 'ready'
  if (project.phase === 'opening') return 'bootstrapping'
  if (project.phase !== 'error') return 'idle_unmounted'
  if (project.failure?.type === 'path-not-found') return 'path_not_found'
  return project.failure?.type === 'ssh-disconnected' ? 'ssh_disconnected' : 'mount_error'
}

/** Returns the message that is shown when a project could not be opened. */
export function unmountedMountErrorMessage(project: ProjectStore | undefined): string {
  return (project?.state === 'unmounted' && project.failure?.message) || 'Failed to open project'
}

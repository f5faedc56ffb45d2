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
  if (project.errorCode === 'path-not-found') return 'path_not_found'
  return project.errorCode === 'ssh-disconnected' ? 'ssh_disconnected' : 'mount_error'
}

/** Returns the message that is shown when a project could not be opened. */
export function unmountedMountErrorMessage(project: ProjectStore | undefined): string {
  const { error, errorCode } = project?.state === 'unmounted' && project.phase === 'error' ? project : {}
  if (errorCode === 'path-not-found') return `No project found at ${error ?? 'the configured path'}`
  return error ?? 'Failed to open project'
}

/*
 * Reduces the states of a project and a task to the one screen to show. The project is checked
 * first, so the state of a task counts only once its project is open.
 */
import type { TaskStore } from '../tasks/index.ts'
import { getProjectStore } from './accessors.ts'

export type TaskViewKind =
  | 'missing'
  | 'project-mounting'
  | 'project-error'
  | 'creating'
  | 'create-error'
  | 'provisioning'
  | 'provision-error'
  | 'teardown'
  | 'teardown-error'
  | 'idle'
  | 'ready'

/**
 * Maps each phase of a task to its screen. A null phase has no entry and means ready.
 */
const KINDS = {
  creating: 'creating',
  'create-error': 'create-error',
  idle: 'idle',
  provision: 'provisioning',
  'provision-error': 'provision-error',
  teardown: 'teardown',
  'teardown-error': 'teardown-error',
} as const

/** Which screen to show for a task, depending on the state of the task and its project. */
export function taskViewKind(task: TaskStore | undefined, projectId: string): TaskViewKind {
  const project = getProjectStore(projectId)
  if (!project || project.state === 'unregistered') return 'missing'
  if (project.state === 'unmounted') return project.phase === 'error' ? 'project-error' : 'project-mounting'
  // While the project is still mounting, an undefined task gives project-mounting, not missing.
  if (!task) return 'missing'
  return task.phase === null ? 'ready' : KINDS[task.phase]
}

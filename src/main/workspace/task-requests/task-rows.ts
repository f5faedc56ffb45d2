import type { Task } from '#shared/tasks.ts'

import { getProjectById, projectManager, type ProjectProvider } from '../projects/index.ts'

/** For requests that fail without the task. */
export function requireTask(task: Task | undefined, taskId: string): Task {
  if (!task) throw new Error(`Task not found: ${taskId}`)
  return task
}

/** The task's project, which has to be open. */
export function requireProject({ projectId }: Task): ProjectProvider {
  const project = projectManager.getProject(projectId)
  if (project) return project
  const name = getProjectById(projectId)?.name
  // A person reads this where a task of a project that can't be opened is renamed or deleted.
  throw new Error(name ? `The project "${name}" is not open. Its page says why.` : `Project not found: ${projectId}`)
}

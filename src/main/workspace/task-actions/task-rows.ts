import type { Task } from '#shared/tasks.ts'

import { getProjectById, projectManager, type ProjectProvider } from '../projects/index.ts'

/** Throws when there is no such task. */
export function requireTask(task: Task | undefined, taskId: string): Task {
  if (!task) throw new Error(`Task not found: ${taskId}`)
  return task
}

/** Returns the task's project, and throws if that is not open. */
export function requireProject({ projectId }: Pick<Task, 'projectId'>): ProjectProvider {
  const project = projectManager.getProject(projectId)
  if (project) return project
  const name = getProjectById(projectId)?.name
  // People read this message when they rename or delete a task of a project that can't be opened.
  throw new Error(name ? `The project "${name}" is not open. Its page says why.` : `Project not found: ${projectId}`)
}

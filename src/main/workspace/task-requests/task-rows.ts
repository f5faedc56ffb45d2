import type { Task } from '#shared/tasks.ts'

import { projectManager, type ProjectProvider } from '../projects/index.ts'

/** For requests that fail without the task. */
export function requireTask(task: Task | undefined, taskId: string): Task {
  if (!task) throw new Error(`Task not found: ${taskId}`)
  return task
}

/** The task's project, which has to be open. */
export function requireProject({ projectId }: Task): ProjectProvider {
  const project = projectManager.getProject(projectId)
  if (!project) throw new Error(`Project not found: ${projectId}`)
  return project
}

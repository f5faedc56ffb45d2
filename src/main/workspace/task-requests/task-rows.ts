import type { UpdateObject } from 'kysely'

import type { Task } from '#shared/tasks.ts'

import { db, first, type Schema } from '../../core/db/index.ts'
import { projectManager, type ProjectProvider } from '../projects/index.ts'
import { mapTaskRowToTask } from '../tasks/index.ts'

export function findTask(taskId: string): Task | undefined {
  const row = first(db.selectFrom('tasks').selectAll().where('id', '=', taskId))
  return row && mapTaskRowToTask(row)
}

/** Gives the changed task, or nothing when there is none. */
export function updateTask(taskId: string, changes: UpdateObject<Schema, 'tasks'>): Task | undefined {
  const row = first(db.updateTable('tasks').set(changes).where('id', '=', taskId).returningAll())
  return row && mapTaskRowToTask(row)
}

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

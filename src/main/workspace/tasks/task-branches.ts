import { taskBranchChangedChannel } from '#shared/events.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'
import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import type { OpenProject } from '../workspaces/index.ts'
import { findRemovals } from './removal-records.ts'
import { findTask, mapTaskRowToTask, updateTask } from './task-records.ts'

/** The ids of this project and of all projects in other working copies of its repository, which share its branches. */
export async function findProjectsOnRepository({ projectId, worktreeService }: OpenProject): Promise<string[]> {
  const workingCopies = await worktreeService.getWorkingCopies()
  const projects = all(db.selectFrom('projects').select('id').where('path', 'in', workingCopies))
  return [projectId, ...projects.map(({ id }) => id)]
}

/** The tasks on a branch, including archived ones. */
export function findTasksOn(projectIds: string[], branch: string): Task[] {
  const tasks = db.selectFrom('tasks').selectAll().where('project_id', 'in', projectIds)
  return all(tasks.where('task_branch', '=', branch)).map(row => mapTaskRowToTask(row))
}

/** Whether the branch was made for the task. Other branches stay when their tasks are deleted. */
export function hasOwnBranch({ taskBranch, sourceBranch }: Task): boolean {
  return sourceBranch !== undefined && sourceBranch.branch !== taskBranch
}

/**
 * The branches that are about to be deleted, with these tasks or with tasks that were deleted before. Their commits are
 * not safe there.
 */
export async function findDoomedBranches(project: OpenProject, taskIds: string[] = []): Promise<string[]> {
  const projectIds = await findProjectsOnRepository(project)
  const tasks = all(db.selectFrom('tasks').selectAll().where('project_id', 'in', projectIds)).map(row =>
    mapTaskRowToTask(row),
  )
  const deleted = tasks.filter(({ id }) => taskIds.includes(id))
  const stillUsed = new Set(tasks.filter(task => !deleted.includes(task)).map(({ taskBranch }) => taskBranch))
  const due = projectIds.flatMap(findRemovals).filter(({ isDeleted, isOwnBranch }) => isDeleted && isOwnBranch)
  const branches = [...deleted.filter(hasOwnBranch), ...due].flatMap(({ taskBranch }) => taskBranch ?? [])
  return [...new Set(branches)].filter(branch => !stillUsed.has(branch))
}

/** Stores which branch is checked out in the task's folder, and tells the window. */
export function noteCheckout(taskId: string, checkedOutBranch: string): void {
  const task = findTask(taskId)
  if (task?.taskBranch === undefined || task.checkedOutBranch === checkedOutBranch) return
  updateTask(taskId, { checked_out_branch: checkedOutBranch })
  events.emit(taskBranchChangedChannel, { projectId: task.projectId, taskId, checkedOutBranch })
}

/** The new name of a branch that is gone, since an agent or the person may have renamed it in a terminal. */
async function findNewName(project: OpenProject, taskBranch: string): Promise<string | undefined> {
  const renamed = await project.repository.findRenamedBranches(taskBranch)
  if (renamed.length === 0) return undefined
  const projectIds = await findProjectsOnRepository(project)
  const [name, ...others] = renamed.filter(branch => !findTasksOn(projectIds, branch).some(hasOwnBranch))
  return others.length > 0 ? undefined : name
}

/**
 * Updates the task after its branch was renamed by hand. Otherwise it would start again on a new branch with the old
 * name. Also tells whether there is such a branch here.
 */
export async function followBranch(project: OpenProject, task: Task): Promise<{ task: Task; hasBranch: boolean }> {
  const { id, taskBranch } = task
  if (taskBranch === undefined) return { task, hasBranch: false }
  if (await project.repository.hasBranch(taskBranch)) return { task, hasBranch: true }
  const name = await findNewName(project, taskBranch)
  if (name === undefined) return { task, hasBranch: false }
  log.info('The branch of a task was renamed by hand', { taskId: id, taskBranch, name })
  // The branch no longer belongs to the task: one that somebody has named by hand is not deleted with it.
  const changes = { task_branch: name, source_branch: null }
  return { task: updateTask(id, changes) ?? task, hasBranch: true }
}

import type { Task } from '#shared/tasks.ts'

import { all, db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { OpenProject } from '../workspaces/index.ts'
import { mapTaskRowToTask, updateTask } from './task-records.ts'

/** The project and those in other working copies of its repository: they have their branches in common. */
export function findProjectsAt(workingCopies: string[], projectId: string): string[] {
  const projects = all(db.selectFrom('projects').select('id').where('path', 'in', workingCopies))
  return [...new Set([projectId, ...projects.map(({ id }) => id)])]
}

export function isBranchWanted(
  projectIds: string[],
  branch: string,
  { archivedToo }: { archivedToo: boolean },
): boolean {
  const tasks = db
    .selectFrom('tasks')
    .select('id')
    .where('project_id', 'in', projectIds)
    .where('task_branch', '=', branch)
  return first(archivedToo ? tasks : tasks.where('archived_at', 'is', null)) !== undefined
}

/** The task's branch was made for it. Others were there before, and stay when their tasks go. */
export function hasOwnBranch({ taskBranch, sourceBranch }: Task): boolean {
  return sourceBranch !== undefined && sourceBranch.branch !== taskBranch
}

function isOwnOfSome(projectIds: string[], branch: string): boolean {
  const tasks = db.selectFrom('tasks').selectAll().where('project_id', 'in', projectIds)
  return all(tasks.where('task_branch', '=', branch)).some(row => hasOwnBranch(mapTaskRowToTask(row)))
}

/** The name that a task's branch has now: an agent, or the person in a terminal, may have given it another. */
export async function findBranchToday(project: OpenProject, taskBranch: string): Promise<string> {
  const { repository, worktreeService, projectId } = project
  if (await repository.hasBranch(taskBranch)) return taskBranch
  const renamed = await repository.findRenamedBranches(taskBranch)
  if (renamed.length === 0) return taskBranch
  const { workingCopies } = await worktreeService.getUse(taskBranch)
  const projectIds = findProjectsAt(workingCopies, projectId)
  const [name, ...others] = renamed.filter(branch => !isOwnOfSome(projectIds, branch))
  return name === undefined || others.length > 0 ? taskBranch : name
}

/** Without this a task whose branch was renamed by hand would begin anew, on a new branch of the old name. */
export async function followBranch(project: OpenProject, task: Task): Promise<Task> {
  const { id, taskBranch } = task
  if (taskBranch === undefined) return task
  const name = await findBranchToday(project, taskBranch)
  if (name === taskBranch) return task
  log.info('The branch of a task was renamed by hand', { taskId: id, taskBranch, name })
  // No longer the task's own: what somebody has named himself does not go with the task.
  const changes = { task_branch: name, source_branch: null }
  return updateTask(id, changes) ?? task
}

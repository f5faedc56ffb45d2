import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { OpenProject } from '../workspaces/index.ts'
import { mapTaskRowToTask, updateTask } from './task-records.ts'

/** The project and those in other working copies of its repository: they have their branches in common. */
export async function findProjectsOnRepository({ projectId, worktreeService }: OpenProject): Promise<string[]> {
  const workingCopies = await worktreeService.getWorkingCopies()
  const projects = all(db.selectFrom('projects').select('id').where('path', 'in', workingCopies))
  return [projectId, ...projects.map(({ id }) => id)]
}

/** Archived ones too. */
export function findTasksOn(projectIds: string[], branch: string): Task[] {
  const tasks = db.selectFrom('tasks').selectAll().where('project_id', 'in', projectIds)
  return all(tasks.where('task_branch', '=', branch)).map(row => mapTaskRowToTask(row))
}

/** The task's branch was made for it. Others were there before, and stay when their tasks go. */
export function hasOwnBranch({ taskBranch, sourceBranch }: Task): boolean {
  return sourceBranch !== undefined && sourceBranch.branch !== taskBranch
}

/** The name that a task's branch has now: an agent, or the person in a terminal, may have given it another. */
async function findBranchToday(project: OpenProject, taskBranch: string): Promise<string> {
  const { repository } = project
  if (await repository.hasBranch(taskBranch)) return taskBranch
  const renamed = await repository.findRenamedBranches(taskBranch)
  if (renamed.length === 0) return taskBranch
  const projectIds = await findProjectsOnRepository(project)
  const [name, ...others] = renamed.filter(branch => !findTasksOn(projectIds, branch).some(hasOwnBranch))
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

import type { Task } from '#shared/tasks.ts'

import { all, db, first, NOW } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { ProjectProvider } from '../projects/index.ts'
import { findTask, getTaskFolder, hasOwnBranch, taskManager, taskRemovals, updateTask } from '../tasks/index.ts'
import { nameTaskBranch } from './plan-branch.ts'
import { inPushTurn, isRenamed } from './push-turns.ts'
import { requireProject, requireTask } from './task-rows.ts'

/** Renames a task, and also its branch if that was made for it. Returns the changed task. */
export async function renameTask(taskId: string, name: string): Promise<Task> {
  const project = requireProject(requireTask(findTask(taskId), taskId))
  // Runs in turn with provisioning, which would create the old branch again.
  await taskManager
    .inTurn(taskId, () => renameBranchOf(project, taskId, name))
    // For example, the host is unreachable. The task keeps its new name all the same.
    .catch((error: unknown) => logFailure(taskId, { error: String(error) }))
  return requireTask(updateTask(taskId, { name, updated_at: NOW }), taskId)
}

async function renameBranchOf(project: ProjectProvider, taskId: string, name: string): Promise<void> {
  const task = findTask(taskId)
  if (task?.taskBranch === undefined || !mayRenameBranch(task, task.taskBranch)) return
  const { taskBranch, checkedOutBranch } = task
  const folder = getTaskFolder(taskId)
  const newBranch = nameTaskBranch(name)
  const result = await project.repository.renameBranch(taskBranch, newBranch)
  if (!result.success) {
    logFailure(taskId, { taskBranch, ...result.error })
    return
  }
  const isCheckedOut = checkedOutBranch === taskBranch
  if (!updateTask(taskId, { task_branch: newBranch, ...(isCheckedOut && { checked_out_branch: null }) })) {
    // The task was deleted at this very moment, with the old branch name.
    taskRemovals.remember({ ...task, taskBranch: newBranch }, 'deleted', { folder })
    void taskRemovals.carryOut(project, taskId)
    return
  }
  // The remote follows later, since it may not answer.
  inPushTurn(taskId, () => renameOnRemote(project, taskId, taskBranch)).catch((error: unknown) =>
    logFailure(taskId, { error: String(error) }),
  )
}

async function renameOnRemote(project: ProjectProvider, taskId: string, oldBranch: string): Promise<void> {
  // Meanwhile the task may have been renamed again, or deleted.
  const taskBranch = findTask(taskId)?.taskBranch
  if (taskBranch === undefined) return
  const result = await project.repository.renameOnRemote(oldBranch, taskBranch)
  if (result.success && result.data.remotePushed) return
  if (await isRenamed(taskId, taskBranch)) {
    // It got its next name before git had read this one. The remote still has the old one.
    await renameOnRemote(project, taskId, oldBranch)
    return
  }
  if (!result.success) logFailure(taskId, { taskBranch, ...result.error })
}

function logFailure(taskId: string, details: object): void {
  log.warn('Failed to rename the branch of a task', { taskId, ...details })
}

/** Whether the branch was made for this task, no other task works on it, and no pull request would be closed. */
function mayRenameBranch(task: Task, taskBranch: string): boolean {
  if (!hasOwnBranch(task)) return false
  const { projectId } = task
  const users = db.selectFrom('tasks').select('id').where('project_id', '=', projectId)
  if (all(users.where('task_branch', '=', taskBranch)).length > 1) return false
  const openPullRequest = db
    .selectFrom('pull_requests')
    .innerJoin('project_remotes', 'project_remotes.remote_url', 'pull_requests.head_repository_url')
    .select('pull_requests.url')
    .where('project_id', '=', projectId)
    .where('head_ref_name', '=', taskBranch)
    .where('status', '=', 'open')
  return first(openPullRequest) === undefined
}

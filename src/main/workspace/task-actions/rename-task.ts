import type { Task } from '#shared/tasks.ts'

import { all, db, first, NOW } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { ProjectProvider } from '../projects/index.ts'
import { findTask, getTaskFolder, hasOwnBranch, taskManager, taskRemovals, updateTask } from '../tasks/index.ts'
import { nameTaskBranch } from './plan-branch.ts'
import { requireProject, requireTask } from './task-rows.ts'

/** Renames a task, and also its branch if that was made for it. Returns the changed task. */
export async function renameTask(taskId: string, name: string): Promise<Task> {
  const project = requireProject(requireTask(findTask(taskId), taskId))
  // Runs in turn with provisioning, which would create the old branch again. Does not wait for the remote.
  let renaming = Promise.resolve()
  const rename = () =>
    new Promise<void>(resolve => {
      renaming = renameBranchOf(project, taskId, name, resolve)
        // For example, the host is unreachable. The task keeps its new name all the same.
        .catch((error: unknown) => {
          log.warn('Failed to rename the branch of a task', { taskId, error: String(error) })
        })
        .finally(resolve)
    })
  await taskManager.inTurn(taskId, rename)
  await renaming
  return requireTask(updateTask(taskId, { name, updated_at: NOW }), taskId)
}

async function renameBranchOf(
  project: ProjectProvider,
  taskId: string,
  name: string,
  onRenamed: () => void,
): Promise<void> {
  const task = findTask(taskId)
  if (task?.taskBranch === undefined || !mayRenameBranch(task, task.taskBranch)) return
  const { taskBranch } = task
  const folder = getTaskFolder(taskId)
  const newBranch = nameTaskBranch(name)
  // The task's row is changed at once, not only after the remote has renamed the branch.
  const follow = () => {
    if (!updateTask(taskId, { task_branch: newBranch })) {
      // The task was deleted at this very moment, with the old branch name.
      taskRemovals.remember({ ...task, taskBranch: newBranch }, 'deleted', { folder })
      void taskRemovals.carryOut(project, taskId)
    }
    onRenamed()
  }
  const result = await project.repository.renameBranch(taskBranch, newBranch, follow)
  if (!result.success) log.warn('Failed to rename the branch of a task', { taskId, taskBranch, ...result.error })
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

import { findTask, getTaskFolder, hasOwnBranch } from '../tasks/index.ts'
import { requireProject, requireTask } from './task-rows.ts'

/** Names something that would be lost if the task were deleted; nothing when all its work is elsewhere too. */
export async function getUnsavedWork(taskId: string): Promise<string | undefined> {
  const task = requireTask(findTask(taskId), taskId)
  const { taskBranch } = task
  // What lies in the project's own folder stays.
  if (taskBranch === undefined) return undefined
  const { worktreeService, repository } = requireProject(task)
  const folder = await worktreeService.getWorktree(taskBranch, getTaskFolder(taskId))
  const work = folder && (await worktreeService.findUnsavedWork(folder))
  if (work) return work
  const isLost = hasOwnBranch(task) && (await repository.hasOwnCommits(taskBranch))
  return isLost ? `commits on ${taskBranch} that are on no other branch` : undefined
}

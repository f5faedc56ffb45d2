import { findTask, findWorkOnOwnMachine, getTaskFolder, hasOwnBranch, taskManager } from '../tasks/index.ts'
import { workspaceRegistry } from '../workspaces/index.ts'
import { requireProject, requireTask } from './task-rows.ts'

/** Names something that would be lost if the task were deleted; nothing when all its work is elsewhere too. */
export async function getUnsavedWork(taskId: string): Promise<string | undefined> {
  const task = requireTask(findTask(taskId), taskId)
  const { taskBranch, workspaceProvider } = task
  if (workspaceProvider === 'byoi') {
    return findWorkOnOwnMachine(taskId, workspaceRegistry.get(taskManager.getWorkspaceId(taskId) ?? ''))
  }
  // What lies in the project's own folder stays.
  if (taskBranch === undefined) return undefined
  const { worktreeService, repository } = requireProject(task)
  const folder = await worktreeService.getWorktree(taskBranch, getTaskFolder(taskId))
  const work = folder && (await worktreeService.findUnsavedWork(folder))
  if (work) return work
  const isLost = hasOwnBranch(task) && (await repository.hasOwnCommits(taskBranch))
  return isLost ? `commits on ${taskBranch} that are on no other branch` : undefined
}

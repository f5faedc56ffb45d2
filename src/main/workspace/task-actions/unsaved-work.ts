import type { Task } from '#shared/tasks.ts'

import { editorBufferService } from '../../host/editor-buffers/index.ts'
import { findDoomedBranches, findTask, findWorkOnOwnMachine, getTaskFolder, taskManager } from '../tasks/index.ts'
import { workspaceRegistry } from '../workspaces/index.ts'
import { requireProject } from './task-rows.ts'

/**
 * Names some work that would be lost with the task, if these tasks were deleted together. Returns undefined when all of
 * it is elsewhere too.
 */
export async function getUnsavedWork(taskId: string, together: string[] = [taskId]): Promise<string | undefined> {
  const task = findTask(taskId)
  // Its creation has failed before anything was stored.
  if (!task) return undefined
  const { taskBranch, workspaceProvider } = task
  if (workspaceProvider === 'byoi') {
    const workspace = workspaceRegistry.get(taskManager.getWorkspaceId(taskId) ?? '')
    return findTypedText(task) ?? findWorkOnOwnMachine(taskId, workspace)
  }
  // Files in the project's own folder are not deleted with the task.
  if (taskBranch === undefined) return undefined
  const typed = findTypedText(task)
  if (typed) return typed
  const project = requireProject(task)
  const { worktreeService, repository } = project
  const doomed = await findDoomedBranches(project, together)
  const folder = await worktreeService.getWorktree(taskBranch, getTaskFolder(taskId))
  // The task's own branch is checked below, with a better description.
  const others = doomed.filter(branch => branch !== taskBranch)
  const work = folder && (await worktreeService.findUnsavedWork(folder, others))
  if (work) return work
  const isLost = doomed.includes(taskBranch) && (await repository.hasOwnCommits(taskBranch, others))
  return isLost ? `commits on ${taskBranch} that are on no other branch` : undefined
}

/** The worktree that stays with its branch when the task is deleted, because an older version or the person made it. */
export async function getLastingWorktree(taskId: string): Promise<string | undefined> {
  const task = findTask(taskId)
  if (!task || task.workspaceProvider === 'byoi' || task.taskBranch === undefined) return undefined
  return requireProject(task).worktreeService.getForeignWorktree(task.taskBranch, getTaskFolder(taskId))
}

function findTypedText({ projectId, workspaceId = '' }: Task): string | undefined {
  const [typed] = editorBufferService.listBuffers(projectId, workspaceId)
  return typed && `text that was typed in ${typed.filePath} and not saved`
}

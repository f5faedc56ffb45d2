import type { Task } from '#shared/tasks.ts'

import { editorBufferService } from '../../host/editor-buffers/index.ts'
import { findTask, findWorkOnOwnMachine, getTaskFolder, hasOwnBranch, taskManager } from '../tasks/index.ts'
import { workspaceRegistry } from '../workspaces/index.ts'
import { requireProject, requireTask } from './task-rows.ts'

/** Names some work that would be lost with the task. Returns undefined when all of it is elsewhere too. */
export async function getUnsavedWork(taskId: string): Promise<string | undefined> {
  const task = requireTask(findTask(taskId), taskId)
  const { taskBranch, workspaceProvider } = task
  if (workspaceProvider === 'byoi') {
    const workspace = workspaceRegistry.get(taskManager.getWorkspaceId(taskId) ?? '')
    return findTypedText(task) ?? findWorkOnOwnMachine(taskId, workspace)
  }
  // Files in the project's own folder are not deleted with the task.
  if (taskBranch === undefined) return undefined
  const typed = findTypedText(task)
  if (typed) return typed
  const { worktreeService, repository } = requireProject(task)
  const folder = await worktreeService.getWorktree(taskBranch, getTaskFolder(taskId))
  const work = folder && (await worktreeService.findUnsavedWork(folder))
  if (work) return work
  const isLost = hasOwnBranch(task) && (await repository.hasOwnCommits(taskBranch))
  return isLost ? `commits on ${taskBranch} that are on no other branch` : undefined
}

function findTypedText({ projectId, workspaceId = '' }: Task): string | undefined {
  const [typed] = editorBufferService.listBuffers(projectId, workspaceId)
  return typed && `text that was typed in ${typed.filePath} and not saved`
}

import { findTask, taskManager } from '../tasks/index.ts'
import { allowCommands, forgetAllowance, resolveWorkspace } from '../workspaces/index.ts'
import { requireProject, requireTask } from './task-rows.ts'

/**
 * Treats the folder of a stranger's pull request like any other, until the program ends: the person's files are copied
 * there, and the project's commands run there. The set-up script runs at once. Returns the files that were not copied,
 * because the next commit there would publish them.
 */
export async function allowCommandsInTask(taskId: string): Promise<string[]> {
  const project = requireProject(requireTask(findTask(taskId), taskId))
  const workspace = resolveWorkspace(taskManager.getWorkspaceId(taskId) ?? '')
  if (!workspace) throw new Error('The task is not open')
  // The project's own folder has these files already.
  const isCopied = workspace.path !== project.repoPath
  const leftOut = isCopied ? await project.worktreeService.addPreservedFiles(workspace.path) : []
  try {
    await workspace.git.applyFilters(() => allowCommands(workspace.id))
  } catch (error) {
    forgetAllowance(workspace.id)
    throw error
  }
  const script = (await workspace.settings.get()).scripts?.setup
  if (script) await workspace.lifecycleService.prepareAndRunLifecycleScript({ type: 'setup', script })
  return leftOut
}

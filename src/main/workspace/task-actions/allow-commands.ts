import type { Task } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import type { ProjectProvider } from '../projects/index.ts'
import { findTask, taskManager, updateTask } from '../tasks/index.ts'
import { allowCommands, forgetAllowance, resolveWorkspace } from '../workspaces/index.ts'
import { requireProject, requireTask } from './task-rows.ts'

/**
 * Treats the folder of a stranger's pull request like any other, until the program ends: the person's files are copied
 * there, and the project's commands run there. The set-up script runs at once. Returns the files that were not copied,
 * because the next commit there would publish them.
 */
export async function allowCommandsInTask(taskId: string): Promise<string[]> {
  const task = requireTask(findTask(taskId), taskId)
  const project = requireProject(task)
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
  // Nobody waits for this, since the code host may not answer.
  trustColleague(project, task).catch((error: unknown) =>
    log.warn("Could not find out whether a request is a colleague's", { taskId, error: String(error) }),
  )
  const script = (await workspace.settings.get()).scripts?.setup
  if (script) await workspace.lifecycleService.prepareAndRunLifecycleScript({ type: 'setup', script })
  return leftOut
}

/** The folder of a colleague's request now has all that other folders have, so the next start asks no more. */
async function trustColleague({ repository }: ProjectProvider, { id, isStrangers, taskBranch }: Task): Promise<void> {
  if (!isStrangers || taskBranch === undefined || !(await repository.findLateColleague(taskBranch))) return
  updateTask(id, { is_strangers: false })
}

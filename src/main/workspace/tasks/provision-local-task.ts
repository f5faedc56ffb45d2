import type { Task } from '#shared/tasks.ts'

import { createWorkspaceFactory, workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import { TaskFolderFailure } from './provision-error.ts'
import { startSessions, type ProvisionedTask, type Provisioning } from './provisioning.ts'
import { followBranch, hasOwnBranch } from './task-branches.ts'
import { localWorkspaceId, sshWorkspaceId } from './workspace-ids.ts'

/** Brings a task to life in a worktree of its project, or in the project's own folder, here or on an SSH host. */
export async function provisionLocalTask(provisioning: Provisioning): Promise<ProvisionedTask> {
  const { project, begin, logPrefix } = provisioning
  const { projectId, defaultWorkspaceType: type } = project
  begin('resolving-worktree', 'Resolving worktree…')
  const task = await followBranch(project, provisioning.task)
  const path = await resolveTaskWorkDir(task, project)

  begin('initialising-workspace', 'Initialising workspace…')
  const id = chooseWorkspaceId(task, project, path)
  const context = { task, path, project, sharesRepository: true, logPrefix }
  const workspace = await workspaceRegistry.acquire(id, projectId, createWorkspaceFactory(id, type, context), path)

  return startSessions({ ...provisioning, task }, workspace, async () =>
    type.kind === 'local'
      ? { worktreeGitDir: await workspace.git.getWorktreeGitDir() }
      : { sshConnectionId: type.connectionId },
  )
}

/** A live task keeps its workspace's id when its branch gets another name, and the old name may be used again. */
function chooseWorkspaceId(task: Task, { projectId, defaultWorkspaceType }: OpenProject, place: string): string {
  const id = (defaultWorkspaceType.kind === 'local' ? localWorkspaceId : sshWorkspaceId)(projectId, task.taskBranch)
  const known = workspaceRegistry.findIdAt({ projectId, place })
  return known ?? (workspaceRegistry.isTaken(id, projectId, place) ? `${id}:${task.id}` : id)
}

async function resolveTaskWorkDir(task: Task, { repoPath, worktreeService }: OpenProject): Promise<string> {
  const { taskBranch, sourceBranch } = task
  if (taskBranch === undefined) return repoPath
  // Both give the worktree that is there. Only they wait for one that is just being removed.
  const folder = hasOwnBranch(task)
    ? await worktreeService.checkoutBranchWorktree(sourceBranch, taskBranch)
    : await worktreeService.checkoutExistingBranch(taskBranch)
  if (!folder.success) throw new TaskFolderFailure(folder.error, taskBranch)
  return folder.data
}

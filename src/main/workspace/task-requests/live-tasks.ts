import type { ProvisionTaskResult } from '#shared/tasks.ts'

import { NOW } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { formatProvisionTaskError, taskManager } from '../tasks/index.ts'
import { workspaceRegistry } from '../workspaces/index.ts'
import { findTask, requireProject, requireTask, updateTask } from './task-rows.ts'
import { getTerminalsForTask } from './terminals.ts'

/** Brings a stored task to life, unless it lives already. */
export async function provisionTask(taskId: string): Promise<ProvisionTaskResult> {
  const task = requireTask(findTask(taskId), taskId)
  const project = requireProject(task)
  const live = findLiveTask(taskId)
  if (live) return live

  const result = await taskManager.provisionTask(project, task, getTerminalsForTask(task.projectId, taskId))
  if (!result.success) throw new Error(`Failed to provision task: ${formatProvisionTaskError(result.error)}`)
  const { workspace, persistData } = result.data
  const { workspaceId, sshConnectionId, workspaceProviderData } = persistData
  updateTask(taskId, {
    last_interacted_at: NOW,
    workspace_id: workspaceId,
    workspace_provider_data: workspaceProviderData ? JSON.stringify(workspaceProviderData) : null,
  })
  telemetryService.capture('task_provisioned', { project_id: task.projectId, task_id: taskId })
  return { path: workspace.path, workspaceId, sshConnectionId }
}

/** Where the task works, or would. */
export async function getTaskPath(taskId: string): Promise<string> {
  const live = findLiveTask(taskId)
  if (live?.path) return live.path
  const task = requireTask(findTask(taskId), taskId)
  const project = requireProject(task)
  const worktree = task.taskBranch === undefined ? undefined : await project.getWorktreeForBranch(task.taskBranch)
  return worktree ?? project.repoPath
}

function findLiveTask(taskId: string): ProvisionTaskResult | undefined {
  const data = taskManager.getPersistData(taskId)
  if (!data) return undefined
  const { workspaceId, sshConnectionId } = data
  return { path: workspaceRegistry.get(workspaceId)?.path ?? '', workspaceId, sshConnectionId }
}

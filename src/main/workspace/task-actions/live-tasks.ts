import { makePtySessionId } from '#shared/pty-session-id.ts'
import type { LiveTask, ProvisionTaskResult } from '#shared/tasks.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { listRecentTmuxSessions } from '../../agents/programs/index.ts'
import { ptySessionRegistry } from '../../agents/pty/index.ts'
import { getDevServers } from '../../agents/terminals/index.ts'
import { all, db, NOW } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { projectManager } from '../projects/index.ts'
import { findTask, formatProvisionTaskError, getTaskFolder, taskManager, updateTask } from '../tasks/index.ts'
import { isHeldBack, openMachine, workspaceRegistry, type TaskWorkspace } from '../workspaces/index.ts'
import { requireProject, requireTask } from './task-rows.ts'
import { getTerminalsForTask } from './terminals.ts'

/** Provisions a stored task, unless it is live already. `isUsed` is false if the person has not asked for the task. */
export async function provisionTask(taskId: string, isUsed = true): Promise<ProvisionTaskResult> {
  const task = requireTask(findTask(taskId), taskId)
  const project = requireProject(task)
  const live = findLiveTask(taskId)
  if (live) return live

  const result = await taskManager.provisionTask(project, task, getTerminalsForTask(task.projectId, taskId))
  if (!result.success) throw new Error(`Failed to provision task: ${formatProvisionTaskError(result.error)}`)
  const { workspace, persistData } = result.data
  const { workspaceId, sshConnectionId, workspaceProviderData } = persistData
  updateTask(taskId, {
    ...(isUsed && { last_interacted_at: NOW }),
    workspace_id: workspaceId,
    workspace_provider_data: workspaceProviderData ? JSON.stringify(workspaceProviderData) : null,
  })
  telemetryService.capture('task_provisioned', { project_id: task.projectId, task_id: taskId })
  return { path: workspace.path, workspaceId, sshConnectionId, ...markHeldBack(workspace) }
}

/**
 * The tasks that are already live when the window opens its project. After a reload of the page these are all live
 * tasks, and after a restart those whose agents tmux has kept.
 */
export async function getLiveTasks(projectId: string): Promise<LiveTask[]> {
  const project = projectManager.getProject(projectId)
  if (!project) throw new Error(`Project not found: ${projectId}`)
  const machine = openMachine(project.defaultWorkspaceType)
  // If the host is unreachable, only the agents that are known here are found.
  const inTmux = await listRecentTmuxSessions(machine, `${projectId}:`).catch(() => undefined)
  const agents = all(
    db
      .selectFrom('conversations')
      .innerJoin('tasks', 'tasks.id', 'conversations.task_id')
      .select(['conversations.id', 'conversations.task_id as taskId'])
      .where('tasks.project_id', '=', projectId)
      .where('tasks.archived_at', 'is', null),
  ).map(({ id, taskId }) => {
    const sessionId = makePtySessionId(projectId, taskId, id)
    const isRunning = inTmux?.includes(sessionId) === true || ptySessionRegistry.get(sessionId) !== undefined
    return { id, taskId, isRunning }
  })
  if (inTmux) agentStates.noteNotRunning(agents.flatMap(({ id, isRunning }) => (isRunning ? [] : [id])))
  const live = taskManager.getActiveTaskIds(projectId).filter(taskId => taskManager.getTask(taskId))
  const running = agents.filter(({ isRunning }) => isRunning)
  return [...new Set([...live, ...running.map(agent => agent.taskId)])].map(taskId => ({
    taskId,
    runningAgents: running.filter(agent => agent.taskId === taskId).map(({ id }) => id),
    devServers: getDevServers(new Set([taskId, taskManager.getWorkspaceId(taskId) ?? taskId])),
  }))
}

/** The folder in which the task works, or would go on. An empty text if there is none yet. */
export async function getTaskPath(taskId: string): Promise<string> {
  const live = findLiveTask(taskId)
  if (live?.path) return live.path
  const task = requireTask(findTask(taskId), taskId)
  const project = requireProject(task)
  const { worktreeService, repoPath } = project
  if (task.taskBranch === undefined) return repoPath
  return (await worktreeService.getFolder(task.taskBranch, getTaskFolder(taskId))) ?? ''
}

function findLiveTask(taskId: string): ProvisionTaskResult | undefined {
  const data = taskManager.getPersistData(taskId)
  if (!data) return undefined
  const { workspaceId, sshConnectionId } = data
  const workspace = workspaceRegistry.get(workspaceId)
  return { path: workspace?.path ?? '', workspaceId, sshConnectionId, ...markHeldBack(workspace) }
}

function markHeldBack(workspace: TaskWorkspace | undefined): Pick<ProvisionTaskResult, 'isHeldBack'> {
  return workspace && isHeldBack(workspace) ? { isHeldBack: true } : {}
}

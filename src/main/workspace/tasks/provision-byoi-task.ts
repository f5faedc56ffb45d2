import { userInfo } from 'node:os'

import { errorMessage } from '#shared/error-message.ts'
import { PRODUCT_NAME } from '#shared/product.ts'
import type { ProjectSettings } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'
import { sshConnectionManager, type SshClientProxy, type SshConnectOptions } from '../../host/ssh/index.ts'
import { runAll } from '../lifecycle/index.ts'
import { createWorkspaceFactory, workspaceRegistry, type WorkspaceFactory } from '../workspaces/index.ts'
import { lookForWork } from './machine-work.ts'
import { endMachine, findKeptMachine, rememberMachine, type KnownMachine } from './machines.ts'
import { parseProvisionOutput, type ProvisionOutput } from './provision-output.ts'
import { startSessions, type ProvisionedTask, type Provisioning } from './provisioning.ts'
import { remoteTaskWorkspaceId } from './workspace-ids.ts'

/** Provisions a task on a machine of its own, which the project's command creates. */
export async function provisionBYOITask(
  provisioning: Provisioning,
  workspaceProvider: NonNullable<ProjectSettings['workspaceProvider']>,
): Promise<ProvisionedTask> {
  const { task, project } = provisioning
  const { projectId, repoPath } = project
  const kept = findKeptMachine(task.id)
  const output = kept ?? (await makeMachine(provisioning, workspaceProvider.provisionCommand))

  const { id: remoteWorkspaceId, host, port = 22, username = process.env.USER ?? userInfo().username } = output
  const { password, worktreePath: path = repoPath } = output
  // Two provision commands can use the same id for different machines.
  const place = JSON.stringify([host, port, username, path])
  const shortId = remoteTaskWorkspaceId(remoteWorkspaceId)
  const id = workspaceRegistry.isTaken(shortId, projectId, place) ? `${shortId}:${task.id}` : shortId

  const data = { ...workspaceProvider, remoteWorkspaceId }
  const machine = { ...data, projectId, place }
  rememberMachine(task.id, machine, output)

  const login = { host, port, username, ...(password ? { password } : { agent: process.env.SSH_AUTH_SOCK }) }
  const factory = () => openOnMachine(provisioning, { id, path, login, machine, isKept: kept !== undefined })
  const workspace = await workspaceRegistry.acquire(id, projectId, factory, place)

  // If several tasks share the machine, this is the connection of the first one.
  const sshConnectionId = workspace.type.kind === 'ssh' ? workspace.type.connectionId : undefined
  return startSessions(provisioning, workspace, async () => ({ sshConnectionId, workspaceProviderData: data }))
}

interface MachineFolder {
  /** The workspace's. */
  id: string
  path: string
  login: SshConnectOptions
  machine: KnownMachine
  /** Whether the machine was kept because it has earlier work of the task. */
  isKept: boolean
}

/** Opens the workspace on its machine. The machine is ended with the workspace, unless work would be lost. */
async function openOnMachine(
  { task, project, begin, resolveEnv, logPrefix }: Provisioning,
  { id, path, login, machine, isKept }: MachineFolder,
): ReturnType<WorkspaceFactory> {
  const connectionId = `task:${task.id}`
  const disconnect = () => sshConnectionManager.disconnect(connectionId)
  try {
    begin('connecting', `Connecting to ${login.host}…`)
    const proxy = await sshConnectionManager.connectFromConfig(connectionId, login)
    begin('setting-up-workspace', 'Setting up workspace…')
    const type = { kind: 'ssh', proxy, connectionId } as const
    const context = { task, path, project, resolveEnv, sharesRepository: false, logPrefix }
    const { end, ...opened } = await createWorkspaceFactory(id, type, context)()
    const giveBack = async () => {
      const work = await findWork(proxy, connectionId, path)
      const { remoteWorkspaceId } = machine
      if (work === undefined) await endMachine(project.ctx, machine)
      else log.info('Kept the machine of a task', { taskId: task.id, remoteWorkspaceId, work })
    }
    return {
      ...opened,
      end: mode => runAll([() => end(mode), () => mode === 'terminate' && giveBack(), disconnect]),
    }
  } catch (error) {
    await disconnect()
    if (isKept) throw new Error(describeLoss(error), { cause: error })
    await endMachine(project.ctx, machine)
    throw error
  }
}

function describeLoss(error: unknown): string {
  return `The machine on which this task has its work cannot be used: ${errorMessage(error)}. After a restart of ${PRODUCT_NAME} the task gets a new one.`
}

async function makeMachine({ project, begin }: Provisioning, provisionCommand: string): Promise<ProvisionOutput> {
  begin('running-provision-script', 'Running provision script…')
  const { stdout } = await project.ctx.exec('/bin/sh', ['-c', provisionCommand])
  const output = parseProvisionOutput(stdout)
  if (!output.success) throw new Error(output.error.message)
  return output.data
}

/**
 * The work that would be lost with the machine. This is also called for tasks that are closed because they were idle,
 * when nobody can be asked.
 */
async function findWork(proxy: SshClientProxy, connectionId: string, path: string): Promise<string | undefined> {
  return lookForWork(proxy, connectionId, path).catch((error: unknown) => `perhaps something: ${String(error)}`)
}

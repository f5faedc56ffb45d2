import { userInfo } from 'node:os'

import type { ProjectSettings } from '../../../shared/project-settings.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { runAll } from '../lifecycle/index.ts'
import { createWorkspaceFactory, workspaceRegistry, type WorkspaceFactory } from '../workspaces/index.ts'
import { endMachine, rememberMachine } from './machines.ts'
import { parseProvisionOutput } from './provision-output.ts'
import { startSessions, type ProvisionedTask, type Provisioning } from './provisioning.ts'
import { remoteTaskWorkspaceId } from './workspace-ids.ts'

/** Brings a task to life on a machine that the project's own command makes for it. */
export async function provisionBYOITask(
  provisioning: Provisioning,
  workspaceProvider: NonNullable<ProjectSettings['workspaceProvider']>,
): Promise<ProvisionedTask> {
  const { task, project, begin, logPrefix } = provisioning
  const { projectId, repoPath, ctx } = project
  begin('running-provision-script', 'Running provision script…')
  const { stdout } = await ctx.exec('/bin/sh', ['-c', workspaceProvider.provisionCommand])
  const output = parseProvisionOutput(stdout)
  if (!output.success) throw new Error(output.error.message)

  const { id: remoteWorkspaceId, host, port = 22, username = process.env.USER ?? userInfo().username } = output.data
  const { password, worktreePath: path = repoPath } = output.data
  // Two commands can call their machines the same.
  const place = JSON.stringify([host, port, username, path])
  const shortId = remoteTaskWorkspaceId(remoteWorkspaceId)
  const id = workspaceRegistry.isTaken(shortId, projectId, place) ? `${shortId}:${task.id}` : shortId

  const machine = { ...workspaceProvider, remoteWorkspaceId }
  const known = { ...machine, projectId, workspaceId: id }
  rememberMachine(task.id, known)

  const connectionId = `task:${task.id}`
  const disconnect = () => sshConnectionManager.disconnect(connectionId)
  const giveBack = () => endMachine(project, known)
  const factory: WorkspaceFactory = async () => {
    try {
      begin('connecting', `Connecting to ${host}…`)
      const login = password ? { password } : { agent: process.env.SSH_AUTH_SOCK }
      const proxy = await sshConnectionManager.connectFromConfig(connectionId, { host, port, username, ...login })
      begin('setting-up-workspace', 'Setting up workspace…')
      const type = { kind: 'ssh', proxy, connectionId } as const
      const context = { task, path, project, sharesRepository: false, logPrefix }
      const { end, ...opened } = await createWorkspaceFactory(id, type, context)()
      return {
        ...opened,
        end: mode => runAll([() => end(mode), disconnect, () => mode === 'terminate' && giveBack()]),
      }
    } catch (error) {
      await runAll([disconnect, giveBack])
      throw error
    }
  }
  const workspace = await workspaceRegistry.acquire(id, projectId, factory, place)

  // That of the first task on the machine, when there are several.
  const sshConnectionId = workspace.type.kind === 'ssh' ? workspace.type.connectionId : undefined
  return startSessions(provisioning, workspace, async () => ({ sshConnectionId, workspaceProviderData: machine }))
}

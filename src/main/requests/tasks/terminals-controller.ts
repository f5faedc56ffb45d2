import { createRPCController } from '#shared/rpc.ts'

import {
  createTerminal,
  deleteTerminal,
  getTerminalsForTask,
  renameTerminal,
} from '../../workspace/task-actions/index.ts'
import { getEffectiveTaskSettings, resolveWorkspace, type TaskWorkspace } from '../../workspace/workspaces/index.ts'

export interface WorkspaceScript {
  projectId: string
  workspaceId: string
}

export const terminalsController = createRPCController({
  getTerminalsForTask,
  createTerminal,
  renameTerminal,
  deleteTerminal,

  /** Types the command into the script's own terminal, which stays open. */
  async runCustomScript({
    name,
    command,
    ...place
  }: WorkspaceScript & { name: string; command: string }): Promise<void> {
    const { lifecycleService } = requireWorkspace(place)
    await lifecycleService.prepareAndRunLifecycleScript({ type: name, script: command }, { exit: false })
  },

  async runLifecycleScript({
    type,
    ...place
  }: WorkspaceScript & { type: 'setup' | 'run' | 'teardown' }): Promise<void> {
    const workspace = requireWorkspace(place)
    const script = (await getEffectiveTaskSettings(workspace)).scripts?.[type]
    if (script) await workspace.lifecycleService.runLifecycleScript({ type, script }, { exit: true })
  },

  /** The ids of the terminals in which scripts are running, whoever started them. */
  getRunningScripts: async (place: WorkspaceScript): Promise<string[]> =>
    requireWorkspace(place).lifecycleService.getRunningTerminals(),
})

function requireWorkspace({ workspaceId }: WorkspaceScript): TaskWorkspace {
  const workspace = resolveWorkspace(workspaceId)
  if (!workspace) throw new Error('Workspace not found')
  return workspace
}

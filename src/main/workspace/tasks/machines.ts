import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { workspaceRegistry, type OpenProject } from '../workspaces/index.ts'

/** A machine that a project's own command has made. */
export interface MachineData {
  type: 'script'
  provisionCommand: string
  terminateCommand: string
  /** What the provision command calls it. */
  remoteWorkspaceId: string
}

interface KnownMachine extends MachineData {
  projectId: string
  workspaceId: string
}

/** The machines that were not given back yet, by the tasks for which they were made. */
const machines = new KV<Record<string, KnownMachine>>('task-machine')

/** To be called before anything is done with the machine: it has to be given back after a crash too. */
export function rememberMachine(taskId: string, machine: KnownMachine): void {
  const old = machines.get(taskId)?.remoteWorkspaceId
  // Of an earlier run of the program. Somebody may still want what is on it.
  if (old !== undefined && old !== machine.remoteWorkspaceId) {
    log.warn('A task gets a new machine; its old one was never ended', { taskId, remoteWorkspaceId: old })
  }
  machines.setOrThrow(taskId, machine)
}

/** Ends a machine by the project's own command. When that fails, the machine stays known. */
export async function endMachine(
  { ctx, projectId }: Pick<OpenProject, 'ctx' | 'projectId'>,
  machine: KnownMachine,
): Promise<void> {
  const { terminateCommand, remoteWorkspaceId, workspaceId } = machine
  try {
    const env = remoteWorkspaceId === '' ? undefined : { REMOTE_WORKSPACE_ID: remoteWorkspaceId }
    await ctx.exec('/bin/sh', ['-c', terminateCommand], { env })
  } catch (error) {
    log.warn('Failed to end the machine of a task', { projectId, remoteWorkspaceId, error: String(error) })
    return
  }
  for (const [taskId, known] of Object.entries(machines.getAll())) {
    if (known?.projectId === projectId && known.workspaceId === workspaceId) machines.del(taskId)
  }
}

/** For a task that is not live: its machine may have outlived the program. */
export async function endMachineOf(project: Pick<OpenProject, 'ctx' | 'projectId'>, taskId: string): Promise<void> {
  const machine = machines.get(taskId)
  if (!machine) return
  if (workspaceRegistry.isHeld(machine.workspaceId)) machines.del(taskId)
  else await endMachine(project, machine)
}

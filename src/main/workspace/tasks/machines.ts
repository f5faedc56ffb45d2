import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import type { ProvisionOutput } from './provision-output.ts'

/** A machine that a project's own command has made. */
export interface MachineData {
  type: 'script'
  provisionCommand: string
  terminateCommand: string
  /** What the provision command calls it. */
  remoteWorkspaceId: string
}

export interface KnownMachine extends MachineData {
  projectId: string
  /** Its address and the folder there. */
  place: string
}

/** The machines that were not given back yet, by the tasks for which they were made. */
const machines = new KV<Record<string, KnownMachine>>('task-machine')
/** What their commands printed. It can hold a password, so it is stored nowhere. */
const outputs = new Map<string, ProvisionOutput>()

/** Of a machine that was kept when its task was closed: the task goes back to its work there. */
export function findKeptMachine(taskId: string): ProvisionOutput | undefined {
  return outputs.get(taskId)
}

/** To be called before anything is done with the machine: it has to be given back after a crash too. */
export function rememberMachine(taskId: string, machine: KnownMachine, output: ProvisionOutput): void {
  const old = machines.get(taskId)?.remoteWorkspaceId
  // Of an earlier run of the program. Somebody may still want what is on it.
  if (old !== undefined && old !== machine.remoteWorkspaceId) {
    log.warn('A task gets a new machine; its old one was never ended', { taskId, remoteWorkspaceId: old })
  }
  machines.setOrThrow(taskId, machine)
  outputs.set(taskId, output)
}

/** Ends a machine by the project's own command, and answers whether that worked. If not, the machine stays known. */
export async function endMachine(ctx: OpenProject['ctx'], machine: KnownMachine): Promise<boolean> {
  const { terminateCommand, remoteWorkspaceId, projectId } = machine
  const taskIds = findTasksOn(machine)
  for (const taskId of taskIds) outputs.delete(taskId)
  try {
    const env = remoteWorkspaceId === '' ? undefined : { REMOTE_WORKSPACE_ID: remoteWorkspaceId }
    await ctx.exec('/bin/sh', ['-c', terminateCommand], { env })
  } catch (error) {
    log.warn('Failed to end the machine of a task', { projectId, remoteWorkspaceId, error: String(error) })
    return false
  }
  for (const taskId of taskIds) machines.del(taskId)
  return true
}

/** Whether the machine goes when the task is deleted. */
export function hasOwnMachine(taskId: string): boolean {
  const machine = machines.get(taskId)
  return machine !== null && findTasksOn(machine).length === 1
}

/** For a deleted task: its machine may have been kept, or have outlived the program. */
export async function endMachineOf({ ctx }: Pick<OpenProject, 'ctx'>, taskId: string): Promise<void> {
  const machine = machines.get(taskId)
  if (!machine) return
  if (workspaceRegistry.getPlaces().includes(machine.place) || findTasksOn(machine).length > 1) {
    machines.del(taskId)
    outputs.delete(taskId)
  } else if (!(await endMachine(ctx, machine))) {
    throw new Error('Its machine could not be ended')
  }
}

/** For a deleted project: its machines that may hold work stay, as its folders do, and only the log still names them. */
export function leaveMachinesOf(projectId: string): void {
  for (const [taskId, machine] of Object.entries(machines.getAll())) {
    if (machine?.projectId !== projectId) continue
    const { remoteWorkspaceId, place } = machine
    log.warn('A machine of a deleted project was not ended, since it may hold work', { remoteWorkspaceId, place })
    machines.del(taskId)
    outputs.delete(taskId)
  }
}

function findTasksOn({ projectId, remoteWorkspaceId, place }: KnownMachine): string[] {
  return Object.entries(machines.getAll()).flatMap(([taskId, known]) =>
    known?.projectId === projectId && known.remoteWorkspaceId === remoteWorkspaceId && known.place === place
      ? [taskId]
      : [],
  )
}

import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import type { ProvisionOutput } from './provision-output.ts'

/** A machine that a project's own command has made. */
export interface MachineData {
  type: 'script'
  provisionCommand: string
  terminateCommand: string
  /** The id that the provision command gave to the machine. */
  remoteWorkspaceId: string
}

export interface KnownMachine extends MachineData {
  projectId: string
  /** The machine's address and the task's folder there. */
  place: string
}

/** Machines that have not been ended yet, by the tasks for which they were made. */
const machines = new KV<Record<string, KnownMachine>>('task-machine')
/** The output of the provision commands. It may contain a password, so it is only kept in memory. */
const outputs = new Map<string, ProvisionOutput>()

/** The machine that was kept when its task was closed. The task continues its work there. */
export function findKeptMachine(taskId: string): ProvisionOutput | undefined {
  return outputs.get(taskId)
}

/** Call this before the machine is used, so that it is ended even after a crash. */
export function rememberMachine(taskId: string, machine: KnownMachine, output: ProvisionOutput): void {
  const old = machines.get(taskId)?.remoteWorkspaceId
  // From an earlier run of the program. Somebody may still need the work on it.
  if (old !== undefined && old !== machine.remoteWorkspaceId) {
    log.warn('A task gets a new machine; its old one was never ended', { taskId, remoteWorkspaceId: old })
  }
  machines.setOrThrow(taskId, machine)
  outputs.set(taskId, output)
}

/**
 * Ends a machine by the project's own command. Returns false when that fails, and the machine then stays in the list.
 */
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

/** Whether deleting the task also ends its machine. */
export function hasOwnMachine(taskId: string): boolean {
  const machine = machines.get(taskId)
  return machine !== null && findTasksOn(machine).length === 1
}

/** For a deleted task, whose machine may have been kept, or may be left from an earlier run of the program. */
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

/**
 * For a deleted project. Machines that may hold work keep running, like its folders stay, and are only named in the
 * log.
 */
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

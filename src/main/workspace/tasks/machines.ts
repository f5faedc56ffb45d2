import { all, db, first, run } from '../../core/db/index.ts'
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

/** A machine that has not been ended yet. */
export interface KnownMachine extends Pick<MachineData, 'remoteWorkspaceId' | 'terminateCommand'> {
  projectId: string
  /** The machine's address and the task's folder there. */
  place: string
}

/** The output of the provision commands. It may contain a password, so it is only kept in memory. */
const outputs = new Map<string, ProvisionOutput>()

/** The machine that was kept when its task was closed. The task continues its work there. */
export function findKeptMachine(taskId: string): ProvisionOutput | undefined {
  return outputs.get(taskId)
}

/** Call this before the machine is used, so that it is ended even after a crash. */
export function rememberMachine(taskId: string, machine: KnownMachine, output: ProvisionOutput): void {
  const old = findMachine(taskId)?.remoteWorkspaceId
  // From an earlier run of the program. Somebody may still need the work on it.
  if (old !== undefined && old !== machine.remoteWorkspaceId) {
    log.warn('A task gets a new machine; its old one was never ended', { taskId, remoteWorkspaceId: old })
  }
  const values = {
    project_id: machine.projectId,
    place: machine.place,
    remote_workspace_id: machine.remoteWorkspaceId,
    terminate_command: machine.terminateCommand,
  }
  const store = db.insertInto('task_machines').values({ task_id: taskId, ...values })
  run(store.onConflict(row => row.column('task_id').doUpdateSet(values)))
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
    run(db.deleteFrom('task_machines').where('task_id', 'in', taskIds))
  } catch (error) {
    log.warn('Failed to end the machine of a task', { projectId, remoteWorkspaceId, error: String(error) })
    return false
  }
  return true
}

/** Whether deleting the task also ends its machine. */
export function hasOwnMachine(taskId: string): boolean {
  const machine = findMachine(taskId)
  return machine !== undefined && findTasksOn(machine).length === 1
}

/** For a deleted task, whose machine may have been kept, or may be left from an earlier run of the program. */
export async function endMachineOf({ ctx }: Pick<OpenProject, 'ctx'>, taskId: string): Promise<void> {
  const machine = findMachine(taskId)
  if (!machine) return
  if (workspaceRegistry.getPlaces().includes(machine.place) || findTasksOn(machine).length > 1) {
    forgetMachine(taskId)
  } else if (!(await endMachine(ctx, machine))) {
    throw new Error('Its machine could not be ended')
  }
}

/**
 * For a deleted project. Machines that may hold work keep running, like its folders stay, and are only named in the
 * log.
 */
export function leaveMachinesOf(projectId: string): void {
  const left = all(db.selectFrom('task_machines').selectAll().where('project_id', '=', projectId))
  for (const { task_id, remote_workspace_id: remoteWorkspaceId, place } of left) {
    log.warn('A machine of a deleted project was not ended, since it may hold work', { remoteWorkspaceId, place })
    forgetMachine(task_id)
  }
}

function forgetMachine(taskId: string): void {
  run(db.deleteFrom('task_machines').where('task_id', '=', taskId))
  outputs.delete(taskId)
}

function findMachine(taskId: string): KnownMachine | undefined {
  const columns = [
    'project_id as projectId',
    'place',
    'remote_workspace_id as remoteWorkspaceId',
    'terminate_command as terminateCommand',
  ] as const
  return first(db.selectFrom('task_machines').select(columns).where('task_id', '=', taskId))
}

function findTasksOn({ projectId, remoteWorkspaceId, place }: KnownMachine): string[] {
  const ofProject = db.selectFrom('task_machines').select('task_id').where('project_id', '=', projectId)
  const onMachine = ofProject.where('remote_workspace_id', '=', remoteWorkspaceId).where('place', '=', place)
  return all(onMachine).map(({ task_id }) => task_id)
}

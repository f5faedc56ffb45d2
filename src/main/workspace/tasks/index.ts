import type { TaskProvider } from './provisioning.ts'
import { SessionRemovals } from './session-removals.ts'
import { TaskManager } from './task-manager.ts'
import { TaskRemovals } from './task-removals.ts'

export { findWorkOnOwnMachine } from './machine-work.ts'
export { leaveMachinesOf } from './machines.ts'
export { formatProvisionTaskError } from './provision-error.ts'
export { findDoomedBranches, hasOwnBranch, noteCheckout } from './task-branches.ts'
export { taskEvents } from './task-events.ts'
export { findOccupant, getTaskFolder, isHeldBackFolder, noteDeletedProject } from './task-folders.ts'
export type { TaskManager } from './task-manager.ts'
export { deleteTask, findTask, getTasks, storeTask, updateTask } from './task-records.ts'

export const taskManager = new TaskManager()
export const taskRemovals = new TaskRemovals(taskManager)
export const sessionRemovals = new SessionRemovals()

/** Returns null for a task that is not live. */
export function resolveTask(taskId: string): TaskProvider | null {
  return taskManager.getTask(taskId) ?? null
}

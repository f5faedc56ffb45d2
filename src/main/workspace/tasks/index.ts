import type { TaskProvider } from './provisioning.ts'
import { TaskManager } from './task-manager.ts'
import { TaskRemovals } from './task-removals.ts'

export { formatProvisionTaskError } from './provision-error.ts'
export type { TaskPersistData, TaskProvider } from './provisioning.ts'
export { type TaskEvents, taskEvents } from './task-events.ts'
export type { ActiveTask, TaskManager } from './task-manager.ts'
export { getTasks, getTaskSessionLeafIds, mapTaskRowToTask } from './task-records.ts'
export { localWorkspaceId, remoteTaskWorkspaceId, sshWorkspaceId } from './workspace-ids.ts'

export const taskManager = new TaskManager()
export const taskRemovals = new TaskRemovals(taskManager)

/** Gives nothing for a task that is not live. */
export function resolveTask(_projectId: string, taskId: string): TaskProvider | null {
  return taskManager.getTask(taskId) ?? null
}

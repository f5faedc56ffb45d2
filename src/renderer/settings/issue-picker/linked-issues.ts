import { getTaskManagerStore } from '../../stores/app-state/index.ts'
import { registeredTaskData } from '../../stores/tasks/index.ts'

export interface LinkedTask {
  taskId: string
  taskName: string
}

/** Returns the tasks that are linked to an issue, by the issue's address. Can be used in MobX observers. */
export function getLinkedIssueMap(projectId?: string, excludeTaskId?: string): Map<string, LinkedTask> {
  const linked = new Map<string, LinkedTask>()
  for (const store of (projectId && getTaskManagerStore(projectId)?.tasks.values()) || []) {
    const task = registeredTaskData(store)
    const url = task?.linkedIssue?.url
    if (!url || task.id === excludeTaskId || task.archivedAt || linked.has(url)) continue
    linked.set(url, { taskId: task.id, taskName: task.name })
  }
  return linked
}

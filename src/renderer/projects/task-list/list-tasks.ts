import type { Task } from '#shared/tasks.ts'

import type { TaskListTab } from '../../stores/projects/index.ts'
import { registeredTaskData, type TaskStore } from '../../stores/tasks/index.ts'

type TaskGroups = Record<TaskListTab, { store: TaskStore; data: Task }[]>

/** Those that are still being made are in neither. */
export function groupTasks(tasks: Iterable<TaskStore>): TaskGroups {
  const groups: TaskGroups = { active: [], archived: [] }
  for (const store of tasks) {
    const data = registeredTaskData(store)
    if (data) groups[data.archivedAt ? 'archived' : 'active'].push({ store, data })
  }
  return groups
}

export function searchTasks(tasks: TaskGroups[TaskListTab], query: string): TaskGroups[TaskListTab] {
  const wanted = query.trim().toLowerCase()
  return tasks.filter(({ data }) => data.name.toLowerCase().includes(wanted))
}

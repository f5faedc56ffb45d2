import type { Task } from '#shared/tasks.ts'

import type { TaskListTab } from '../../stores/projects/index.ts'
import { compareSidebarTasks } from '../../stores/sidebar/index.ts'
import { registeredTaskData, type TaskStore } from '../../stores/tasks/index.ts'

type TaskGroups = Record<TaskListTab, { store: TaskStore; data: Task }[]>

/** The newest first, as the times in the rows say. Those that are still being made are in neither. */
export function groupTasks(tasks: Iterable<TaskStore>): TaskGroups {
  const groups: TaskGroups = { active: [], archived: [] }
  for (const store of [...tasks].toSorted((a, b) => compareSidebarTasks(a, b, 'created-at'))) {
    const data = registeredTaskData(store)
    if (data) groups[data.archivedAt ? 'archived' : 'active'].push({ store, data })
  }
  return groups
}

export function searchTasks(tasks: TaskGroups[TaskListTab], query: string): TaskGroups[TaskListTab] {
  const wanted = query.trim().toLowerCase()
  return tasks.filter(({ data }) => data.name.toLowerCase().includes(wanted))
}

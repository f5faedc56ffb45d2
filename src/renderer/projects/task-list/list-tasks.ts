import type { Task } from '#shared/tasks.ts'

import type { TaskListTab } from '../../stores/projects/index.ts'
import { compareSidebarTasks } from '../../stores/sidebar/index.ts'
import { registeredTaskData, type TaskStore } from '../../stores/tasks/index.ts'

type TaskGroups = Record<TaskListTab, { store: TaskStore; data: Task }[]>

/** Groups tasks, newest first. Leaves out tasks that are still being created. */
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

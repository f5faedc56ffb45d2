import { parseTimestamp } from '../../core/ui/index.ts'
import { registeredTaskData, type TaskStore } from '../tasks/index.ts'

export type TaskSortBy = 'created-at' | 'updated-at'

export function parseSidebarTaskSortBy(value: unknown): TaskSortBy | undefined {
  return value === 'created-at' || value === 'updated-at' ? value : undefined
}

/** The time by which a task is sorted and which its row shows: its creation or its last use. */
export function getSortInstant(task: TaskStore, kind: 'created' | 'updated'): string {
  const { createdAt, lastInteractedAt } = task.data
  return kind === 'created' ? createdAt : (lastInteractedAt ?? registeredTaskData(task)?.updatedAt ?? '')
}

/** Latest first. */
export function compareSidebarTasks(a: TaskStore, b: TaskStore, sortBy: TaskSortBy): number {
  const kind = sortBy === 'created-at' ? 'created' : 'updated'
  const time = (task: TaskStore) => parseTimestamp(getSortInstant(task, kind))?.getTime() ?? 0
  return time(b) - time(a) || (a.data.id < b.data.id ? -1 : 1)
}

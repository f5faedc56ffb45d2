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

/** The time that was last read of each task. A sort compares each task many times, and parsing takes longest. */
const known = new WeakMap<TaskStore, { text: string; time: number }>()

function readSortTime(task: TaskStore, kind: 'created' | 'updated'): number {
  const text = getSortInstant(task, kind)
  const last = known.get(task)
  if (last?.text === text) return last.time
  const time = parseTimestamp(text)?.getTime() ?? 0
  known.set(task, { text, time })
  return time
}

/** Latest first. */
export function compareSidebarTasks(a: TaskStore, b: TaskStore, sortBy: TaskSortBy): number {
  const kind = sortBy === 'created-at' ? 'created' : 'updated'
  const time = (task: TaskStore) => readSortTime(task, kind)
  return time(b) - time(a) || (a.data.id < b.data.id ? -1 : 1)
}

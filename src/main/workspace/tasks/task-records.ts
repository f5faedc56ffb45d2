import type { InsertObject, UpdateObject } from 'kysely'

import type { BranchInfo } from '#shared/git.ts'
import type { Issue } from '#shared/issues.ts'
import type { PullRequest } from '#shared/pull-requests.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db, first, run, transaction, type Row, type Schema } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { taskEvents } from './task-events.ts'

export function mapTaskRowToTask(
  row: Row<'tasks'>,
  prs: PullRequest[] = [],
  conversations: Task['conversations'] = {},
): Task {
  return {
    id: row.id,
    projectId: row.project_id,
    name: row.name,
    status: row.status,
    sourceBranch: readJson(row, 'source_branch') as BranchInfo | undefined,
    taskBranch: row.task_branch ?? undefined,
    checkedOutBranch: row.checked_out_branch ?? row.task_branch ?? undefined,
    pullRequest: row.pull_request ?? undefined,
    isStrangers: row.is_strangers === 1,
    linkedIssue: readJson(row, 'linked_issue') as Issue | undefined,
    archivedAt: row.archived_at ?? undefined,
    lastInteractedAt: row.last_interacted_at ?? undefined,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    statusChangedAt: row.status_changed_at,
    prs,
    conversations,
    isPinned: row.is_pinned === 1,
    workspaceProvider: row.workspace_provider ?? undefined,
    workspaceId: row.workspace_id ?? undefined,
    workspaceProviderData: row.workspace_provider_data ?? undefined,
    // Names a field that was forgotten, even an optional one.
  } satisfies Record<keyof Task, unknown>
}

/** Damaged data in one row must not make the whole list fail. */
function readJson(row: Row<'tasks'>, column: 'source_branch' | 'linked_issue'): unknown {
  const text = row[column]
  if (!text) return undefined
  try {
    return JSON.parse(text) ?? undefined
  } catch (error) {
    log.error('Failed to read a task', { taskId: row.id, column, error: String(error) })
    return undefined
  }
}

export function findTask(taskId: string): Task | undefined {
  const row = first(db.selectFrom('tasks').selectAll().where('id', '=', taskId))
  return row && mapTaskRowToTask(row)
}

// All changes of a task's row go through these functions, so that the listeners are always told. `alongside` stores
// related data in the same transaction. Before a deletion, because the task's folder is forgotten with its row.

export function storeTask(values: InsertObject<Schema, 'tasks'>): Task {
  const task = mapTaskRowToTask(first(db.insertInto('tasks').values(values).returningAll())!)
  taskEvents._emit('task:created', task)
  return task
}

/** Changes of these columns are announced, since tasks are shown and found by them. */
const TOLD_COLUMNS = ['name', 'task_branch', 'linked_issue', 'archived_at']

/** Returns the changed task, or undefined when there is no such task. */
export function updateTask(
  taskId: string,
  changes: UpdateObject<Schema, 'tasks'>,
  alongside?: (task: Task) => void,
): Task | undefined {
  const task = transaction(() => {
    const row = first(db.updateTable('tasks').set(changes).where('id', '=', taskId).returningAll())
    const changed = row && mapTaskRowToTask(row)
    if (changed) alongside?.(changed)
    return changed
  })
  if (!task) return undefined
  if (changes.archived_at) taskEvents._emit('task:archived', taskId, task.projectId)
  else if (TOLD_COLUMNS.some(column => column in changes)) taskEvents._emit('task:updated', task)
  return task
}

export function deleteTask({ id, projectId }: Task, alongside?: () => void): void {
  transaction(() => {
    alongside?.()
    run(db.deleteFrom('tasks').where('id', '=', id))
  })
  taskEvents._emit('task:deleted', id, projectId)
}

/** The tasks of a project or of all projects, including archived ones, the last changed first. */
export function getTasks(projectId?: string): Task[] {
  let query = db.selectFrom('tasks').selectAll().orderBy('updated_at', 'desc')
  if (projectId !== undefined) query = query.where('project_id', '=', projectId)
  const rows = all(query)
  if (rows.length === 0) return []

  const counts = new Map<string, Record<string, number>>()
  for (const { task_id, provider, count } of countConversations(projectId)) {
    const ofTask = counts.get(task_id) ?? {}
    counts.set(task_id, ofTask)
    const agent = provider ?? 'unknown'
    ofTask[agent] = (ofTask[agent] ?? 0) + count
  }
  return rows.map(row => mapTaskRowToTask(row, [], counts.get(row.id)))
}

function countConversations(projectId?: string) {
  const query = db
    .selectFrom('conversations')
    .select(({ fn }) => ['task_id', 'provider', fn.countAll<number>().as('count')])
    .groupBy(['task_id', 'provider'])
  return all(projectId === undefined ? query : query.where('project_id', '=', projectId))
}

/*
 * Imports the tasks into the projects found through `remap.projectId`, and fills `remap.taskId`
 * for the conversations that follow. A task with a worktree is identified by its project and
 * branch: if that pair is known, the older id is pointed at the existing task and no row is added.
 * Other tasks are not merged, however many share a branch. Projects must be imported first, since
 * a task whose project has no entry is skipped.
 */
import type { DatabaseSync } from 'node:sqlite'

import { all, db } from '../../core/db/index.ts'
import { type LegacyProject, readLegacyRows, toInteger, toIsoTimestamp, toTrimmedString } from '../sources/index.ts'
import { Inserter, type PortSummary, type RemapTables } from './port-record.ts'

const LEGACY_TASK = [
  'id',
  'project_id',
  'name',
  'status',
  'branch',
  'path',
  'use_worktree',
  'archived_at',
  'created_at',
  'updated_at',
] as const

const TASK = [
  'id',
  'project_id',
  'name',
  'status',
  'source_branch',
  'task_branch',
  'archived_at',
  'created_at',
  'updated_at',
  'status_changed_at',
  'last_interacted_at',
] as const

/** Two tasks on one branch of a project become one. */
export function portTasks(legacy: DatabaseSync, remap: RemapTables, projects: readonly LegacyProject[]): PortSummary {
  const now = new Date().toISOString()
  const projectPaths = new Map(projects.map(({ id, storedPath }) => [id, storedPath]))
  // Sorting by this as 0 or 1 is stable, so within the active and the archived tasks the order of
  // the older rows remains.
  const isArchived = (row: { archived_at: unknown }) => toTrimmedString(row.archived_at) !== undefined
  // Active tasks come first, so that none of them becomes a part of an archived one.
  const rows = readLegacyRows(legacy, 'tasks', LEGACY_TASK).toSorted(
    (a, b) => Number(isArchived(a)) - Number(isArchived(b)),
  )
  const inserter = new Inserter('tasks', TASK, rows.length)
  const { summary } = inserter
  // In SQL, a comparison with null is not true, so this leaves out tasks with a null branch as
  // well as those with an empty one.
  const current = all(db.selectFrom('tasks').select(['id', 'project_id', 'task_branch']).where('task_branch', '<>', ''))
  const byBranch = new Map(current.map(task => [`${task.project_id}::${task.task_branch}`, task.id]))
  for (const row of rows) {
    const id = toTrimmedString(row.id)
    const legacyProjectId = toTrimmedString(row.project_id)
    if (id === undefined || legacyProjectId === undefined) {
      summary.skippedInvalid++
      continue
    }
    const projectId = remap.projectId.get(legacyProjectId)
    if (projectId === undefined) {
      summary.skippedError++
      continue
    }
    const branch = toTrimmedString(row.branch)
    const hasWorktree = isInWorktree(row, projectPaths.get(legacyProjectId))
    // The branch ends up in one of two columns. With a worktree it is the task's own and goes to
    // `task_branch`; without one it is stored as JSON in `source_branch`, and `task_branch` is
    // null.
    const taskBranch = hasWorktree ? branch : undefined
    // Uses the current project id, as the keys read from the database do. Branch `fix` in project
    // `p1` gives `p1::fix`, so the same branch in another project stays separate.
    const branchKey = taskBranch === undefined ? undefined : `${projectId}::${taskBranch}`
    const known = branchKey === undefined ? undefined : byBranch.get(branchKey)
    if (known !== undefined) {
      // The conversations of the merged task are attached to the known one through this entry.
      remap.taskId.set(id, known)
      summary.skippedDedup++
      continue
    }
    // Also the fallback for `created_at`, so a task that lacks only its creation time is not dated
    // after its last update.
    const updatedAt = toIsoTimestamp(row.updated_at, now)
    const newId = inserter.insert({
      id,
      project_id: projectId,
      name: toTrimmedString(row.name) ?? branch ?? `Legacy Task ${id.slice(0, 8)}`,
      status: coerceTaskStatus(row.status),
      source_branch: branch === undefined || hasWorktree ? null : JSON.stringify({ type: 'local', branch }),
      task_branch: taskBranch ?? null,
      archived_at: toTrimmedString(row.archived_at) ?? null,
      created_at: toIsoTimestamp(row.created_at, updatedAt),
      updated_at: updatedAt,
      status_changed_at: updatedAt,
      last_interacted_at: updatedAt,
    })
    if (newId === undefined) continue
    remap.taskId.set(id, newId)
    // Lets later rows of this same import merge into the new task, not only into those that were
    // there before.
    if (branchKey !== undefined) byBranch.set(branchKey, newId)
  }
  return summary
}

/** Whether the task worked in a folder of its own and not in its project's. */
function isInWorktree({ use_worktree, path }: { use_worktree: unknown; path: unknown }, projectPath?: string): boolean {
  const flag = toInteger(use_worktree)
  // Only 0 and 1 settle it; otherwise the paths decide. With project path `/repo`, a task at
  // `/repo` has no worktree, while one at `/repo-fix` or without a path counts as having one. So
  // does a task whose project path is unknown.
  if (flag === 0 || flag === 1) return flag === 1
  return projectPath === undefined || toTrimmedString(path) !== projectPath
}

const STATUSES = new Map([
  ['running', 'in_progress'],
  ['active', 'in_progress'],
  ['review', 'review'],
  ['done', 'done'],
  ['completed', 'done'],
  ['cancelled', 'cancelled'],
])

function coerceTaskStatus(status: unknown): string {
  return STATUSES.get(toTrimmedString(status)?.toLowerCase() ?? '') ?? 'todo'
}

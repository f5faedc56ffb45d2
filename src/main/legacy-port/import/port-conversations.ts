/*
 * Moves the older conversations into the current table and works out which tmux sessions need
 * another name. Each row finds its new task through `remap.taskId`, which the import of the tasks
 * must have filled before, and then the project through that task's current row. The id handed out
 * by the inserter goes into both the new row and the new session name, so the two cannot disagree.
 * The renames are only collected and returned here; no tmux session is touched.
 */
import type { DatabaseSync } from 'node:sqlite'

import { isValidProviderId } from '#shared/agent-catalog/index.ts'
import { makePtySessionId } from '#shared/pty-session-id.ts'

import { makeTmuxSessionName } from '../../agents/programs/index.ts'
import { all, db } from '../../core/db/index.ts'
import {
  type LegacyPtySessionTargets,
  pickConversationIdForInsert,
  pickLegacyPtyIdForConversation,
  readLegacyRows,
  toIsoTimestamp,
  toTrimmedString,
} from '../sources/index.ts'
import { Inserter, type PortSummary, type RemapTables } from './port-record.ts'

const CONVERSATION = [
  'id',
  'project_id',
  'task_id',
  'title',
  'provider',
  'is_initial_conversation',
  'created_at',
  'updated_at',
] as const

/** A tmux session that has to get a new name, by which the conversation finds its agent. */
export interface SessionRename {
  from: string
  to: string
}

export function portConversations(
  legacy: DatabaseSync,
  remap: RemapTables,
  sessions: LegacyPtySessionTargets,
): { summary: PortSummary; renames: SessionRename[] } {
  const now = new Date().toISOString()
  const columns = ['id', 'task_id', 'title', 'provider', 'created_at', 'updated_at'] as const
  const rows = readLegacyRows(legacy, 'conversations', columns)
  const inserter = new Inserter('conversations', CONVERSATION, rows.length)
  const { summary } = inserter
  // Read after the tasks are in, so it covers both imported tasks and those that an older task was
  // merged into. The project comes from the row itself and thus fits the task even after a merge.
  const tasks = all(db.selectFrom('tasks').select(['id', 'project_id']))
  const projectIds = new Map(tasks.map(task => [task.id, task.project_id]))
  const startedTasks = new Set<string>()
  const renames: SessionRename[] = []
  for (const row of rows) {
    const id = toTrimmedString(row.id)
    const legacyTaskId = toTrimmedString(row.task_id)
    if (id === undefined || legacyTaskId === undefined) {
      summary.skippedInvalid++
      continue
    }
    const taskId = remap.taskId.get(legacyTaskId)
    const projectId = projectIds.get(taskId ?? '')
    if (taskId === undefined || projectId === undefined) {
      summary.skippedError++
      continue
    }
    const provider = findProvider(toTrimmedString(row.provider))
    // Keeps the older task id, not the new one, because this object is compared with session
    // targets that come from the older program's data.
    const conversation = { id, taskId: legacyTaskId, provider }
    const newId = inserter.insert({
      id: pickConversationIdForInsert(conversation, inserter.existingIds, sessions),
      project_id: projectId,
      task_id: taskId,
      title: toTrimmedString(row.title) ?? `Legacy conversation ${id.slice(0, 8)}`,
      provider: provider ?? null,
      // The window opens it with the task.
      is_initial_conversation: startedTasks.has(taskId) ? 0 : 1,
      created_at: toIsoTimestamp(row.created_at, now),
      updated_at: toIsoTimestamp(row.updated_at, now),
    })
    // Only an accepted row counts. If the database refuses a task's first conversation, the next
    // one still gets `is_initial_conversation` 1, and those after it get 0.
    if (newId !== undefined) startedTasks.add(taskId)
    const ptyId = pickLegacyPtyIdForConversation(conversation, sessions)
    // A rename needs both ends: a stored conversation, whose id is part of the new name, and an
    // older session to start from.
    if (newId === undefined || ptyId === undefined) continue
    const to = makeTmuxSessionName(makePtySessionId(projectId, taskId, newId))
    renames.push({ from: makeLegacyTmuxSessionName(ptyId), to })
  }
  return { summary, renames }
}

/** Only the exact id of an agent starts it. */
function findProvider(provider: string | undefined): string | undefined {
  // The lower-case form is used only if it is a valid id. Any other value is stored with the
  // spelling it had, and a missing one becomes null in the row.
  const id = provider?.toLowerCase()
  return isValidProviderId(id) ? id : provider
}

function makeLegacyTmuxSessionName(ptyId: string): string {
  // Has to give exactly the name the session already has, or the rename finds nothing. For
  // example, `a:b/c` becomes `tolvan-a-b-c`.
  return `tolvan-${ptyId.replaceAll(/[^A-Za-z0-9._-]/g, '-')}`
}

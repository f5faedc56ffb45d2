/*
 * Keeps the stored rows of terminals in step with the running ones. Creating and deleting change
 * the database first, then reach the process through the live task, and record telemetry last.
 * Reading and renaming touch only the table.
 */
import { sql } from 'kysely'

import type { CreateTerminalParams, TerminalRecord } from '#shared/terminals.ts'

import { all, db, first, NOW, run, type Row } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { projectManager } from '../projects/index.ts'
import { resolveTask } from '../tasks/index.ts'

/** The task's terminals, in the order in which they were created. */
export function getTerminalsForTask(projectId: string, taskId: string): TerminalRecord[] {
  const ofTask = db.selectFrom('terminals').selectAll().where('project_id', '=', projectId)
  // Renaming updates a row in place, so sorting by `rowid` keeps a renamed terminal where it was.
  return all(ofTask.where('task_id', '=', taskId).orderBy(sql`rowid`)).map(mapTerminalRowToTerminal)
}

/** Throws if the task is not live. The terminal is stored all the same, and starts with the task. */
export async function createTerminal(params: CreateTerminalParams): Promise<TerminalRecord> {
  const { id, projectId, taskId, name, initialSize } = params
  const values = { id, project_id: projectId, task_id: taskId, name, updated_at: NOW }
  const terminal = mapTerminalRowToTerminal(first(db.insertInto('terminals').values(values).returningAll())!)
  const task = resolveTask(taskId)
  if (!task) throw new Error('Task not found')
  // If this rejects, the row stays stored but no event is sent.
  await task.terminals.spawnTerminal(terminal, initialSize)
  telemetryService.capture('terminal_created', telemetryIds(terminal))
  return terminal
}

export function renameTerminal(terminalId: string, name: string): void {
  run(db.updateTable('terminals').set({ name, updated_at: NOW }).where('id', '=', terminalId))
}

export async function deleteTerminal(terminal: {
  projectId: string
  taskId: string
  terminalId: string
}): Promise<void> {
  const { projectId, taskId, terminalId } = terminal
  const ofTask = db.deleteFrom('terminals').where('project_id', '=', projectId).where('task_id', '=', taskId)
  // All three ids must match, so a terminal id paired with another task deletes no row.
  run(ofTask.where('id', '=', terminalId))
  projectManager.endSession(projectId, taskId, terminalId)
  // For a task that is not live there is nothing to kill, and the deletion still counts and is
  // recorded.
  await resolveTask(taskId)?.terminals.killTerminal(terminalId)
  telemetryService.capture('terminal_deleted', telemetryIds({ ...terminal, id: terminalId }))
}

function telemetryIds({ id, projectId, taskId }: Pick<TerminalRecord, 'id' | 'projectId' | 'taskId'>) {
  return { terminal_id: id, project_id: projectId, task_id: taskId }
}

function mapTerminalRowToTerminal({ id, task_id, project_id, ssh, name }: Row<'terminals'>): TerminalRecord {
  // The `ssh` column holds a number: 1 becomes true, and any other value becomes false.
  return { id, taskId: task_id, ssh: ssh === 1, projectId: project_id, name }
}

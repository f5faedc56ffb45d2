/*
 * Changes a task's linked issue, status or pin through `updateTask` and reports the first two to
 * telemetry. An unknown task makes the status and pin changes throw, while linking an issue then
 * just records nothing.
 */
import type { Issue } from '#shared/issues.ts'
import type { Task } from '#shared/tasks.ts'

import { NOW } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { findTask, updateTask } from '../tasks/index.ts'
import { requireTask } from './task-rows.ts'

export function updateLinkedIssue(taskId: string, issue: Issue | null): void {
  // A null issue stays null here instead of becoming the text "null".
  const task = updateTask(taskId, { linked_issue: issue && JSON.stringify(issue) })
  if (task) recordLinkedIssue(task)
}

/** For the optional analytics. */
export function recordLinkedIssue({ id, projectId, linkedIssue }: Task): void {
  if (!linkedIssue) return
  const { provider } = linkedIssue
  telemetryService.capture('issue_linked_to_task', { provider, project_id: projectId, task_id: id })
}

export function updateTaskStatus(taskId: string, status: string): void {
  const { projectId, status: before } = requireTask(findTask(taskId), taskId)
  // Setting the same status again leaves both timestamps as they were and sends no event.
  if (status === before) return
  updateTask(taskId, { status, updated_at: NOW, status_changed_at: NOW })
  const change = { from_status: before, to_status: status }
  telemetryService.capture('task_status_changed', { ...change, project_id: projectId, task_id: taskId })
}

export function setTaskPinned(taskId: string, isPinned: boolean): void {
  requireTask(updateTask(taskId, { is_pinned: isPinned, updated_at: NOW }), taskId)
}

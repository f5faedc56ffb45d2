import { NOW } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { viewStateService } from '../../core/view-state/index.ts'
import { projectManager } from '../projects/index.ts'
import { deleteTask as deleteTaskRow, findTask, taskRemovals, updateTask } from '../tasks/index.ts'
import { cancelCreation } from './create-task.ts'
import { requireProject } from './task-rows.ts'

/** Ends the task. Its branch stays, and so does its folder if that holds work that is nowhere else. */
export function archiveTask(taskId: string): void {
  const changes = { status: 'archived', archived_at: NOW, updated_at: NOW, status_changed_at: NOW }
  const task = updateTask(taskId, changes, archived => taskRemovals.remember(archived, 'archived'))
  if (!task) return
  const { projectId } = task
  telemetryService.capture('task_archived', { project_id: projectId, task_id: taskId })
  removeRemains(projectId)
}

/** The task gets its folder back when it is provisioned next. */
export function restoreTask(taskId: string): void {
  updateTask(taskId, { status: 'in_progress', archived_at: null, updated_at: NOW, status_changed_at: NOW })
}

/** Deletes the task's row at once, and its sessions, folder and branch soon after. */
export function deleteTask(taskId: string): void {
  const task = findTask(taskId)
  if (!task) {
    cancelCreation(taskId)
    return
  }
  deleteTaskRow(task, () => taskRemovals.remember(task, 'deleted'))
  viewStateService.del(`task:${taskId}`)
  const { projectId } = task
  telemetryService.capture('task_deleted', { project_id: projectId, task_id: taskId })
  removeRemains(projectId, taskId)
}

/** Tries again to remove the folder of a deleted task. The person agrees once more to lose what is in it. */
export async function removeLeftFolder(projectId: string, taskId: string): Promise<void> {
  await taskRemovals.carryOut(requireProject({ projectId }), taskId)
}

/** If the project is closed, this is done when it opens next, but then all work is kept. */
function removeRemains(projectId: string, deletedNow?: string): void {
  const project = projectManager.getProject(projectId)
  if (project) void taskRemovals.carryOut(project, deletedNow)
}

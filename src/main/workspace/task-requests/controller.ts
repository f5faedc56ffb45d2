import type { Issue } from '#shared/issues.ts'
import type { ProjectSettings } from '#shared/project-settings.ts'
import type { Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'
import type { TaskTeardownError } from '#shared/tasks.ts'

import { NOW } from '../../core/db/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { findTask, getTasks, taskManager, updateTask } from '../tasks/index.ts'
import { getEffectiveTaskSettings, resolveWorkspace } from '../workspaces/index.ts'
import { findTasksInUse } from './activity.ts'
import { createTask, recordLinkedIssue } from './create-task.ts'
import { getLiveTasks, getTaskPath, provisionTask } from './live-tasks.ts'
import { archiveTask, deleteTask, restoreTask } from './remove-task.ts'
import { renameTask } from './rename-task.ts'
import { generateTaskName } from './task-name.ts'
import { requireTask } from './task-rows.ts'
import { getUnsavedWork } from './unsaved-work.ts'

export const taskController = createRPCController({
  createTask,
  getTasks,
  getLiveTasks,
  getActivity: findTasksInUse,
  getTaskPath,
  getUnsavedWork,
  deleteTask,
  generateTaskName,
  archiveTask,
  restoreTask,
  renameTask,
  provisionTask,

  teardownTask(_projectId: string, taskId: string): Promise<Result<undefined, TaskTeardownError>> {
    return taskManager.teardownTask(taskId, 'terminate')
  },

  async getWorkspaceSettings(projectId: string, workspaceId: string): Promise<ProjectSettings> {
    const workspace = resolveWorkspace(projectId, workspaceId)
    if (!workspace) throw new Error(`Workspace ${workspaceId} not found in project ${projectId}`)
    return getEffectiveTaskSettings(workspace.settings, workspace.fs)
  },

  updateLinkedIssue(taskId: string, issue: Issue | null): void {
    const task = updateTask(taskId, { linked_issue: issue && JSON.stringify(issue) })
    if (task) recordLinkedIssue(task)
  },

  updateTaskStatus(taskId: string, status: string): void {
    const { projectId, status: before } = requireTask(findTask(taskId), taskId)
    if (status === before) return
    updateTask(taskId, { status, updated_at: NOW, status_changed_at: NOW })
    const change = { from_status: before, to_status: status }
    telemetryService.capture('task_status_changed', { ...change, project_id: projectId, task_id: taskId })
  },

  setTaskPinned(taskId: string, isPinned: boolean): void {
    requireTask(updateTask(taskId, { is_pinned: isPinned, updated_at: NOW }), taskId)
  },
})

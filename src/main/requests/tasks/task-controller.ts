import type { ProjectSettings } from '#shared/project-settings.ts'
import { ok, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'
import type { CreateTaskParams, Task, TaskTeardownError } from '#shared/tasks.ts'

import {
  allowCommandsInTask,
  archiveTask,
  createTask,
  deleteTask,
  findTasksInUse,
  generateTaskName,
  getLastingWorktree,
  getLiveTasks,
  getTaskPath,
  findBusyTerminals,
  getUnsavedWork,
  provisionTask,
  removeLeftFolder,
  renameTask,
  restoreTask,
  setTaskPinned,
  updateLinkedIssue,
  updateTaskStatus,
} from '../../workspace/task-actions/index.ts'
import { getTasks, taskManager } from '../../workspace/tasks/index.ts'
import { getEffectiveTaskSettings, resolveWorkspace } from '../../workspace/workspaces/index.ts'
import { findReviewed } from './reviewed-pull-requests.ts'

export const taskController = createRPCController({
  async createTask(params: CreateTaskParams) {
    const created = await createTask(params)
    if (!created.success) return created
    const task = { ...created.data.task, prs: await findReviewed(params) }
    return ok({ ...created.data, task })
  },

  getTasks,
  getLiveTasks,
  getActivity: findTasksInUse,
  getTaskPath,
  findBusyTerminals: (taskIds: string[]) => findBusyTerminals(taskIds),
  getUnsavedWork,
  getLastingWorktree,
  generateTaskName,
  provisionTask,
  allowCommandsInTask,
  restoreTask,
  removeLeftFolder,
  updateLinkedIssue,
  updateTaskStatus,
  setTaskPinned,

  deleteTask: (_projectId: string, taskId: string): void => deleteTask(taskId),
  archiveTask: (_projectId: string, taskId: string): void => archiveTask(taskId),
  renameTask: (_projectId: string, taskId: string, name: string): Promise<Task> => renameTask(taskId, name),
  teardownTask: (_projectId: string, taskId: string): Promise<Result<undefined, TaskTeardownError>> =>
    taskManager.teardownTask(taskId, 'terminate'),

  async getWorkspaceSettings(projectId: string, workspaceId: string): Promise<ProjectSettings> {
    const workspace = resolveWorkspace(workspaceId)
    if (!workspace) throw new Error(`Workspace ${workspaceId} not found in project ${projectId}`)
    return getEffectiveTaskSettings(workspace)
  },
})

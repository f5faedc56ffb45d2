import type { Project } from '#shared/projects.ts'
import type { Task } from '#shared/tasks.ts'

import { appState } from './app-state.ts'
import type { MountedProject, ProjectManagerStore, ProjectStore, ProvisionedTask, TaskStore } from './project-stores.ts'

// Each walks from the root to one store and gives nothing when a link on the way is missing. Inside an
// observer they follow every store that they pass.

export function getProjectManagerStore(): ProjectManagerStore | undefined {
  return appState.projects
}

export function getProjectStore(projectId: string): ProjectStore | undefined {
  return appState.projects?.projects.get(projectId)
}

export function asMounted(project: ProjectStore | undefined): MountedProject | undefined {
  return project?.mountedProject ?? undefined
}

export function mountedProjectData(project: ProjectStore | undefined): Project | null {
  return asMounted(project)?.data ?? null
}

export function projectDisplayName(project: ProjectStore | undefined): string | undefined {
  return project?.name
}

export function getRepositoryStore(projectId: string): MountedProject['repository'] | undefined {
  return asMounted(getProjectStore(projectId))?.repository
}

export function getProjectSettingsStore(projectId: string): MountedProject['settings'] | undefined {
  return asMounted(getProjectStore(projectId))?.settings
}

export function getPrSyncStore(projectId: string): MountedProject['prSync'] | undefined {
  return asMounted(getProjectStore(projectId))?.prSync
}

export function getTaskManagerStore(projectId: string): MountedProject['taskManager'] | undefined {
  return asMounted(getProjectStore(projectId))?.taskManager
}

export function getTaskStore(projectId: string, taskId: string): TaskStore | undefined {
  return getTaskManagerStore(projectId)?.tasks.get(taskId)
}

/** Nothing for a task that is still being made. */
export function getRegisteredTaskData(projectId: string, taskId: string): Task | undefined {
  const task = getTaskStore(projectId, taskId)
  return task && task.state !== 'unregistered' ? (task.data as Task) : undefined
}

export function asProvisioned(task: TaskStore | undefined): ProvisionedTask | undefined {
  return task?.provisionedTask ?? undefined
}

export function getTaskView(projectId: string, taskId: string): ProvisionedTask['taskView'] | undefined {
  return asProvisioned(getTaskStore(projectId, taskId))?.taskView
}

export function getTaskGitStore(projectId: string, taskId: string): ProvisionedTask['workspace']['git'] | undefined {
  return asProvisioned(getTaskStore(projectId, taskId))?.workspace.git
}

export function taskAgentStatus(task: TaskStore | undefined): string | null {
  return asProvisioned(task)?.conversations.taskStatus ?? null
}

export function taskDisplayName(task: TaskStore | undefined): string | undefined {
  return task?.data.name
}

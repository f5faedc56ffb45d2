import type { Task } from '#shared/tasks.ts'

import { asMounted, type MountedProject, type ProjectManagerStore, type ProjectStore } from '../projects/index.ts'
import { asProvisioned, registeredTaskData, type ProvisionedTask, type TaskStore } from '../tasks/index.ts'
import { appState } from './app-state.ts'

// Each function returns one store, or undefined when a store on the way to it is missing. Used inside a MobX observer,
// it also observes the stores on the way.

export function getProjectManagerStore(): ProjectManagerStore {
  return appState.projects
}

export function getProjectStore(projectId: string): ProjectStore | undefined {
  return appState.projects.projects.get(projectId)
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

/** Also works while the project is closed. */
export function getTaskManagerStore(projectId: string): MountedProject['taskManager'] | undefined {
  return getProjectStore(projectId)?.taskManager ?? undefined
}

export function getTaskStore(projectId: string, taskId: string): TaskStore | undefined {
  return getTaskManagerStore(projectId)?.tasks.get(taskId)
}

/** Undefined for a task that is still being created. */
export function getRegisteredTaskData(projectId: string, taskId: string): Task | undefined {
  return registeredTaskData(getTaskStore(projectId, taskId))
}

export function getTaskView(projectId: string, taskId: string): ProvisionedTask['taskView'] | undefined {
  return asProvisioned(getTaskStore(projectId, taskId))?.taskView
}

export function getTaskGitStore(projectId: string, taskId: string): ProvisionedTask['workspace']['git'] | undefined {
  return asProvisioned(getTaskStore(projectId, taskId))?.workspace.git
}

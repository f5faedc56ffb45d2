import { makeObservable, observable } from 'mobx'

import type { Project } from '#shared/projects.ts'

import { snapshotRegistry } from '../../core/view-state/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'
import { RepositoryStore } from '../repository/index.ts'
import type { TaskManagerStore } from '../tasks/index.ts'
import { PrSyncStore } from './pr-sync-store.ts'
import { ProjectViewStore, type ProjectViewSnapshot } from './project-view-store.ts'

/** The stores that a project has even before it is open. */
export interface ProjectTasks {
  settings: ProjectSettingsStore
  taskManager: TaskManagerStore
}

/** The stores that a project has only while it is open. */
export class MountedProject {
  data: Project
  readonly view = new ProjectViewStore()
  readonly settings: ProjectSettingsStore
  /** The repository in the project's own folder. */
  readonly repository: RepositoryStore
  readonly prSync: PrSyncStore
  readonly taskManager: TaskManagerStore
  readonly #stopSaving: () => void

  constructor(data: Project, { settings, taskManager }: ProjectTasks, savedView?: Partial<ProjectViewSnapshot>) {
    const { id: projectId, baseRef } = data
    this.data = data
    this.settings = settings
    this.repository = new RepositoryStore(projectId, settings, baseRef)
    this.prSync = new PrSyncStore(projectId)
    this.taskManager = taskManager
    if (savedView) this.view.restoreSnapshot(savedView)
    makeObservable(this, { data: observable })
    // Registered last, because the restored view counts as saved.
    this.#stopSaving = snapshotRegistry.register(`project:${projectId}`, () => this.view.snapshot)
  }

  /** Does not stop any running programs. */
  dispose(): void {
    this.repository.dispose()
    this.prSync.dispose()
    this.#stopSaving()
  }
}

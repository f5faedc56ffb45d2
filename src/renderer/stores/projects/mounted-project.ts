import { makeObservable, observable } from 'mobx'

import type { Project } from '#shared/projects.ts'

import { snapshotRegistry } from '../../core/view-state/index.ts'
import { ProjectSettingsStore } from '../project-settings/index.ts'
import { RepositoryStore } from '../repository/index.ts'
import { TaskManagerStore } from '../tasks/index.ts'
import { PrSyncStore } from './pr-sync-store.ts'
import { ProjectViewStore, type ProjectViewSnapshot } from './project-view-store.ts'

export interface MountedProjectOptions {
  savedView?: Partial<ProjectViewSnapshot>
  /** Opens the project again, should it have been closed. */
  mountProject: () => Promise<void>
}

/** All that there is of a project only while it is open. */
export class MountedProject {
  data: Project
  readonly view = new ProjectViewStore()
  readonly settings: ProjectSettingsStore
  /** Of the project's own folder. */
  readonly repository: RepositoryStore
  readonly prSync: PrSyncStore
  readonly taskManager: TaskManagerStore
  readonly #stopSaving: () => void

  constructor(data: Project, { savedView, mountProject }: MountedProjectOptions) {
    const { id: projectId, baseRef } = data
    this.data = data
    const settingsStore = new ProjectSettingsStore(projectId)
    this.settings = settingsStore
    this.repository = new RepositoryStore(projectId, settingsStore, baseRef)
    this.prSync = new PrSyncStore(projectId)
    this.taskManager = new TaskManagerStore({ projectId, settingsStore, baseRef, mountProject })
    if (savedView) this.view.restoreSnapshot(savedView)
    makeObservable(this, { data: observable })
    // What was restored just now is saved already.
    this.#stopSaving = snapshotRegistry.register(`project:${projectId}`, () => this.view.snapshot)
  }

  /** Ends nothing that runs. */
  dispose(): void {
    this.repository.dispose()
    this.prSync.dispose()
    this.settings.dispose()
    this.taskManager.dispose()
    this.#stopSaving()
  }
}

import type { ProjectSettings } from '#shared/project-settings.ts'

import { Resource } from '../../core/resource/index.ts'
import { rpc } from '../../core/rpc/index.ts'

/** A project's settings. They are read from its configuration file when they are first observed. */
export class ProjectSettingsStore {
  readonly projectId: string
  readonly settingsData: Resource<ProjectSettings>

  constructor(projectId: string) {
    this.projectId = projectId
    this.settingsData = new Resource(() => rpc.projects.getProjectSettings(projectId), [{ kind: 'demand' }])
  }

  /** Null until the settings have loaded. */
  get settings(): ProjectSettings | null {
    return this.settingsData.data
  }

  /** Returns the main process's result, which is an error for invalid settings. */
  async save(settings: ProjectSettings): ReturnType<typeof rpc.projects.updateProjectSettings> {
    const result = await rpc.projects.updateProjectSettings(this.projectId, settings)
    if (result.success) this.settingsData.invalidate()
    return result
  }

  dispose(): void {
    this.settingsData.dispose()
  }
}

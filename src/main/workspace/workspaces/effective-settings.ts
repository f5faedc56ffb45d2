import { PROJECT_CONFIG_FILE, type ProjectSettings } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'
import { unlessMissing, type IFileSystem } from '../../host/fs/index.ts'
import { MAX_CONFIG_BYTES, parseSettings, type ProjectSettingsProvider } from '../project-config/index.ts'

interface Place {
  /** The project's. */
  settings: Pick<ProjectSettingsProvider, 'get'>
  fs: IFileSystem
  isStrangers: boolean | Promise<boolean>
}

/**
 * The settings for a folder: those of its own file, or else the project's. A stranger's file never counts, or their
 * commands would be behind the person's buttons.
 */
export async function getEffectiveTaskSettings({ settings, fs: folder, isStrangers }: Place): Promise<ProjectSettings> {
  const [project, own, isTheirs] = await Promise.all([settings.get(), readOwnSettings(folder), isStrangers])
  if (!own || isTheirs) return project
  if (!project.customScripts) return own
  const names = new Set(own.customScripts?.map(({ name }) => name))
  const others = project.customScripts.filter(({ name }) => !names.has(name))
  return { ...own, customScripts: [...(own.customScripts ?? []), ...others] }
}

async function readOwnSettings(folder: IFileSystem): Promise<ProjectSettings | undefined> {
  try {
    const file = await folder.read(PROJECT_CONFIG_FILE, MAX_CONFIG_BYTES).catch(unlessMissing)
    return file && parseSettings(file.content)
  } catch (error) {
    log.warn(`Failed to parse task ${PROJECT_CONFIG_FILE}, falling back to project settings`, error)
    return undefined
  }
}

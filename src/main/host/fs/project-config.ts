import { errorMessage } from '#shared/error-message.ts'
import { DEFAULT_PRESERVE_PATTERNS, PROJECT_CONFIG_FILE } from '#shared/project-settings.ts'

import { MAX_WHOLE_BYTES, tooLong } from './read-start.ts'
import type { IFileSystem, ProjectConfigResult } from './types.ts'

/** What a project without a configuration file starts with. */
export const DEFAULT_TOLVAN_CONFIG = `${JSON.stringify(
  { preservePatterns: DEFAULT_PRESERVE_PATTERNS, scripts: { setup: '', run: '', teardown: '' } },
  null,
  2,
)}\n`

/** Reads the project's configuration file, and creates a missing one. */
export function getProjectConfig(fs: IFileSystem): Promise<ProjectConfigResult> {
  return answer(fs, async () => {
    if (await fs.stat(PROJECT_CONFIG_FILE)) {
      const { content, truncated } = await fs.read(PROJECT_CONFIG_FILE, MAX_WHOLE_BYTES)
      // A text that was cut here would also be saved like that.
      if (truncated) throw tooLong(PROJECT_CONFIG_FILE)
      return content
    }
    await fs.write(PROJECT_CONFIG_FILE, DEFAULT_TOLVAN_CONFIG)
    return DEFAULT_TOLVAN_CONFIG
  })
}

export async function saveProjectConfig(fs: IFileSystem, content: string): Promise<ProjectConfigResult> {
  try {
    JSON.parse(content)
  } catch {
    return { success: false, error: 'Invalid JSON format' }
  }
  return answer(fs, async () => {
    await fs.write(PROJECT_CONFIG_FILE, content)
    return undefined
  })
}

async function answer(fs: IFileSystem, work: () => Promise<string | undefined>): Promise<ProjectConfigResult> {
  try {
    // Writing creates missing folders, but a deleted project must not reappear with only this file.
    if (!(await fs.stat(''))) return { success: false, error: 'The project folder does not exist' }
    return { success: true, content: await work() }
  } catch (error) {
    return { success: false, error: errorMessage(error) }
  }
}

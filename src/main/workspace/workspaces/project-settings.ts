import { PROJECT_CONFIG_FILE, projectSettingsSchema, type ProjectSettings } from '#shared/project-settings.ts'

import { readSettingsAt, fullBaseRef } from './trusted-commands.ts'
import type { OpenProject } from './types.ts'

/**
 * The project's settings, which are a file in its own folder. While a stranger's branch is checked out there, the file
 * may be theirs, and its commands would run in all tasks. Then that of the branch counts from which tasks start.
 */
export async function readProjectSettings({
  settings,
  repository,
  baseRef,
}: Pick<OpenProject, 'settings' | 'repository' | 'baseRef'>): Promise<ProjectSettings> {
  const found = await settings.get()
  const { shellSetup, scripts, customScripts, workspaceProvider } = found
  if (!shellSetup && !scripts && !customScripts && !workspaceProvider) return found
  const { currentBranch: branch } = await repository.getRepositoryInfo()
  if (branch === null || !(await repository.isStrangersBranch({ type: 'local', branch }))) return found
  // A file that is not committed there is the person's.
  if ((await repository.getFileAtRef(PROJECT_CONFIG_FILE, `refs/heads/${branch}`)) === null) return found
  return (await readSettingsAt(repository, await fullBaseRef(repository, baseRef))) ?? projectSettingsSchema.parse({})
}

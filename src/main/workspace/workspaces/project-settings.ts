import { isDeepStrictEqual } from 'node:util'

import { PROJECT_CONFIG_FILE, projectSettingsSchema, type ProjectSettings } from '#shared/project-settings.ts'

import { parseSettingsOrDefault } from '../project-config/index.ts'
import { readSettingsAt, fullBaseRef } from './trusted-commands.ts'
import type { OpenProject } from './types.ts'

const COMMANDS = ['shellSetup', 'customScripts', 'workspaceProvider'] as const
const SCRIPTS = ['setup', 'run', 'teardown'] as const

/**
 * The project's settings, which are a file in its own folder. While a stranger's branch is checked out there, the file
 * may be theirs, and its commands would run in all tasks. Then those of the branch count from which tasks start, unless
 * the person has changed them since. `found` is what the file says.
 */
export async function readProjectSettings(
  { settings, repository, baseRef }: Pick<OpenProject, 'settings' | 'repository' | 'baseRef'>,
  found?: ProjectSettings,
): Promise<ProjectSettings> {
  found ??= await settings.get()
  if (!found.scripts && !COMMANDS.some(name => found[name])) return found
  const { currentBranch: branch } = await repository.getRepositoryInfo()
  if (branch === null || !(await repository.isStrangersBranch({ type: 'local', branch }))) return found
  const text = await repository.getFileAtRef(PROJECT_CONFIG_FILE, `refs/heads/${branch}`)
  // A file that is not committed there is the person's.
  if (text === null) return found
  const theirs = parseSettingsOrDefault(text, `${PROJECT_CONFIG_FILE} on ${branch}`)
  const base = await fullBaseRef(repository, baseRef)
  const own = (await readSettingsAt(repository, base)) ?? projectSettingsSchema.parse({})
  return {
    ...replaceTheirs(COMMANDS, found, theirs, own),
    scripts: replaceTheirs(SCRIPTS, found.scripts ?? {}, theirs.scripts ?? {}, own.scripts ?? {}),
  }
}

function replaceTheirs<T extends object>(names: readonly (keyof T)[], found: T, theirs: T, own: T): T {
  const unchanged = names.filter(name => isDeepStrictEqual(found[name], theirs[name]))
  return { ...found, ...Object.fromEntries(unchanged.map(name => [name, own[name]])) }
}

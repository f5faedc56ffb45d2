import { remoteNameFromQualifiedRef } from '#shared/git.ts'
import { PROJECT_CONFIG_FILE, type ProjectSettings } from '#shared/project-settings.ts'

import type { GitService } from '../git/index.ts'
import { parseSettings } from '../project-config/index.ts'

/** The commands in the settings that run automatically. */
const COMMANDS = {
  shellSetup: (settings: ProjectSettings) => settings.shellSetup,
  setup: (settings: ProjectSettings) => settings.scripts?.setup,
  teardown: (settings: ProjectSettings) => settings.scripts?.teardown,
}
type Command = keyof typeof COMMANDS

interface Sources {
  /** The settings in the project's own folder. */
  project: ProjectSettings
  git: GitService
  baseRef: string
  /** Whether the folder's settings file was copied from the project by the program itself. */
  isCopy: () => Promise<boolean>
}

/**
 * A task may work on a stranger's branch, whose settings contain commands. These run automatically only if the person
 * has or had them too: in the project's folder, or on the branch that tasks start from, now or when this branch began.
 */
export async function findTrustedCommands(
  settings: ProjectSettings,
  { project, git, baseRef, isCopy }: Sources,
): Promise<Set<Command>> {
  const names = Object.keys(COMMANDS) as Command[]
  const trusted = new Set<Command>()
  const trust = (other: ProjectSettings | undefined) => {
    for (const name of names) if (other && COMMANDS[name](settings) === COMMANDS[name](other)) trusted.add(name)
    return trusted.size === names.length
  }
  if (trust(project)) return trusted
  if (await isCopy()) return new Set(names)
  const base = await fullBaseRef(git, baseRef)
  if (trust(await readSettingsAt(git, base))) return trusted
  const start = await git.getMergeBase(base)
  if (start !== undefined) trust(await readSettingsAt(git, start))
  return trusted
}

/** The full name, since a stranger's branch may itself be called "origin/main". */
export async function fullBaseRef(git: Pick<GitService, 'getRemotes'>, baseRef: string): Promise<string> {
  const isRemote = remoteNameFromQualifiedRef(baseRef, await git.getRemotes()) !== undefined
  return `refs/${isRemote ? 'remotes' : 'heads'}/${baseRef}`
}

export async function readSettingsAt(
  git: Pick<GitService, 'getFileAtRef'>,
  revision: string,
): Promise<ProjectSettings | undefined> {
  try {
    const text = await git.getFileAtRef(PROJECT_CONFIG_FILE, revision)
    return text === null ? undefined : parseSettings(text)
  } catch {
    return undefined
  }
}

import { remoteNameFromQualifiedRef } from '#shared/git.ts'
import { PROJECT_CONFIG_FILE, type ProjectSettings } from '#shared/project-settings.ts'

import type { GitService } from '../git/index.ts'
import { parseSettings } from '../project-config/index.ts'

/** The settings' commands that run without anybody asking for it. */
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
}

/**
 * A task may work on a stranger's branch, whose settings name commands. Only those may run by themselves that the
 * person has too: in the project's folder, or on the branch that tasks start from.
 */
export async function findTrustedCommands(
  settings: ProjectSettings,
  { project, git, baseRef }: Sources,
): Promise<Set<Command>> {
  const names = Object.keys(COMMANDS) as Command[]
  const inBoth = (other: ProjectSettings) => names.filter(name => COMMANDS[name](settings) === COMMANDS[name](other))
  const trusted = inBoth(project)
  if (trusted.length === names.length) return new Set(trusted)
  const base = await readBaseSettings(git, baseRef)
  return new Set([...trusted, ...(base ? inBoth(base) : [])])
}

async function readBaseSettings(git: GitService, baseRef: string): Promise<ProjectSettings | undefined> {
  try {
    // By its full name: a stranger's branch may itself be called "origin/main".
    const isRemote = remoteNameFromQualifiedRef(baseRef, await git.getRemotes()) !== undefined
    const text = await git.getFileAtRef(PROJECT_CONFIG_FILE, `refs/${isRemote ? 'remotes' : 'heads'}/${baseRef}`)
    return text === null ? undefined : parseSettings(text)
  } catch {
    return undefined
  }
}

import { commitRef, remoteNameFromQualifiedRef } from '#shared/git.ts'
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
  /** The folder has its settings from the program itself, which copied them from the project. */
  isCopy: () => Promise<boolean>
}

/**
 * A task may work on a stranger's branch, whose settings name commands. Only those may run by themselves that the person
 * has or had too: in the project's folder, or on the branch that tasks start from, now or when this one began.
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
  if (trust(await readSettings(git, base))) return trusted
  const start = await git.getMergeBase(base)
  if (start !== undefined) trust(await readSettings(git, start))
  return trusted
}

/** With these a repository tells agents what to run, some of it at their start. */
const AGENT_SETTINGS = /(^|\/)(\.claude(\/|$)|\.mcp\.json$)/i
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'

/** Whether a folder has other settings for agents than the branch that tasks start from had when its own began. */
export async function bringsAgentSettings(git: GitService, baseRef: string): Promise<boolean> {
  const start = (await git.getMergeBase(await fullBaseRef(git, baseRef))) ?? EMPTY_TREE
  const changes = await git.getChangedFiles(commitRef(start)).catch(() => undefined)
  return changes === undefined || changes.some(({ path }) => AGENT_SETTINGS.test(path))
}

/** By its full name: a stranger's branch may itself be called "origin/main". */
async function fullBaseRef(git: GitService, baseRef: string): Promise<string> {
  const isRemote = remoteNameFromQualifiedRef(baseRef, await git.getRemotes()) !== undefined
  return `refs/${isRemote ? 'remotes' : 'heads'}/${baseRef}`
}

async function readSettings(git: GitService, revision: string): Promise<ProjectSettings | undefined> {
  try {
    const text = await git.getFileAtRef(PROJECT_CONFIG_FILE, revision)
    return text === null ? undefined : parseSettings(text)
  } catch {
    return undefined
  }
}

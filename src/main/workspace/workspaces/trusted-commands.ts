import { AGENT_PROVIDERS, getProvider } from '#shared/agent-catalog/index.ts'
import { commitRef, remoteNameFromQualifiedRef } from '#shared/git.ts'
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
  if (trust(await readSettings(git, base))) return trusted
  const start = await git.getMergeBase(base)
  if (start !== undefined) trust(await readSettings(git, start))
  return trusted
}

/** Files and folders with which a repository makes Claude Code run commands, some of them when it starts. */
const CLAUDE_SETTINGS = ['.claude', '.mcp.json']
const ALL_SETTINGS = [
  ...AGENT_PROVIDERS.flatMap(({ repositorySettings = [] }) => repositorySettings),
  '.mcp.json',
  '.vscode/mcp.json',
]
const EMPTY_TREE = '4b825dc642cb6eb9a060e54bf8d69288fbee4904'

/**
 * Whether the folder's settings for agents differ from those of the base branch at the point where the folder's branch
 * began.
 */
export async function bringsAgentSettings(
  git: GitService,
  baseRef: string,
  settings = CLAUDE_SETTINGS,
): Promise<boolean> {
  const start = (await git.getMergeBase(await fullBaseRef(git, baseRef))) ?? EMPTY_TREE
  const changes = await git.getChangedFiles(commitRef(start)).catch(() => undefined)
  // Agents find their settings in all folders, and some systems ignore capital letters.
  const isSetting = (path: string) => settings.some(name => `/${path.toLowerCase()}/`.includes(`/${name}/`))
  return changes === undefined || changes.some(({ path }) => isSetting(path))
}

/** The same for another agent. Agents also read each other's settings, so those of all agents count. */
export function bringsSettingsOf(providerId: string, git: GitService, baseRef: string): Promise<boolean> {
  const isKnown = getProvider(providerId)?.repositorySettings !== undefined
  // Most agents name their settings after themselves.
  const guessed = ['', '.json', '.jsonc'].flatMap(end => [`${providerId}${end}`, `.${providerId}${end}`])
  return bringsAgentSettings(git, baseRef, [...ALL_SETTINGS, ...(isKnown ? [] : guessed)])
}

/** The full name, since a stranger's branch may itself be called "origin/main". */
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

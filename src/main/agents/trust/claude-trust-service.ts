import { join, posix, resolve, win32 } from 'node:path'

import type { AppSettings } from '#shared/settings.ts'

import { log } from '../../core/log/index.ts'
import { type IExecutionContext, resolveRemoteHome } from '../../host/exec/index.ts'
import { inTurn, whileClaudeWaits } from '../config-files/index.ts'
import { type ConfigFile, localConfig, remoteConfig, type RemoteFiles } from './config-file.ts'
import { findOwnMarks, forgetMark, isOwnMark, rememberMark, type MarkedFolder } from './own-marks.ts'
import { isTrusted, parseConfig, withoutTrustedProject, withTrustedProject } from './trusted-projects.ts'

const CLAUDE_PROVIDER_ID = 'claude'
const CLAUDE_CONFIG_NAME = '.claude.json'

interface Session {
  providerId: string
  cwd: string
  /**
   * Whether the folder has agent settings of its own. A stranger may have written the commands in them, so the agent
   * has to ask.
   */
  bringsSettings?: () => Promise<boolean>
  /** The agent's variables. */
  env?: NodeJS.ProcessEnv
}

interface Host {
  connectionId: string
  ctx: IExecutionContext
  /** Has to reach the whole host. */
  remoteFs: RemoteFiles
  /** The person's home folder there, if it is known. */
  homedir?: string
}

/** Where the agent keeps whether it trusts a folder. */
interface Place extends MarkedFolder {
  /** Fails only when a host does not tell the person's home folder. */
  openConfig: () => Promise<Config>
}

interface Config {
  path: string
  file: ConfigFile
}

/**
 * Marks new worktrees as trusted in Claude Code's configuration, unless the person wants to be asked. Its own marks are
 * taken back when somebody has added settings to the folder since, and when the folder is removed.
 */
export class ClaudeTrustService {
  readonly #getTaskSettings: () => AppSettings['tasks']
  readonly #platform: NodeJS.Platform

  constructor(options: { getTaskSettings: () => AppSettings['tasks']; platform?: NodeJS.Platform }) {
    this.#getTaskSettings = options.getTaskSettings
    this.#platform = options.platform ?? process.platform
  }

  /** Call this before each start of an agent. Problems with the configuration file are only logged. */
  async maybeAutoTrustLocal({ homedir, ...session }: Session & { homedir: string }): Promise<void> {
    if (!isConcerned(session)) return
    const settingsFolder = findSettingsFolder(session, resolve)
    for (const folder of localNames(session.cwd, this.#platform)) {
      await this.#update(localPlace(folder, settingsFolder, homedir), session)
    }
  }

  /** Fails only when the host does not tell the person's home folder. */
  async maybeAutoTrustSsh({ connectionId, ctx, remoteFs, homedir, ...session }: Session & Host): Promise<void> {
    if (!isConcerned(session)) return
    const host = { connectionId, ctx, remoteFs, homedir }
    const settingsFolder = findSettingsFolder(session, posix.resolve)
    const config = await openRemoteConfig(settingsFolder, host)
    // Asked together, since a distant host takes a while for each answer.
    const [folder, bringsSettings] = await Promise.all([
      remoteName(session.cwd, host),
      session.bringsSettings?.() ?? false,
      config.file.read().catch(() => {}),
    ])
    const place = { machine: connectionId, folder, settingsFolder, openConfig: async () => config }
    await this.#update(place, { ...session, bringsSettings: async () => bringsSettings })
  }

  /** For a folder that was removed, since another branch may get a folder of this name. */
  async forgetLocal(folder: string, homedir: string): Promise<void> {
    for (const name of localNames(folder, this.#platform)) {
      for (const settingsFolder of findOwnMarks({ machine: 'local', folder: name })) {
        await takeBack(localPlace(name, settingsFolder, homedir))
      }
    }
  }

  async forgetSsh(folder: string, host: Host): Promise<void> {
    const name = await remoteName(folder, host)
    for (const settingsFolder of findOwnMarks({ machine: host.connectionId, folder: name })) {
      const openConfig = () => openRemoteConfig(settingsFolder, host)
      await takeBack({ machine: host.connectionId, folder: name, settingsFolder, openConfig })
    }
  }

  async #update(place: Place, { bringsSettings }: Session): Promise<void> {
    const isWanted = this.#getTaskSettings().autoTrustWorktrees
    if (!isWanted && !isOwnMark(place)) return
    if (await bringsSettings?.()) await takeBack(place)
    else if (isWanted) await change(place, trust)
  }
}

function isConcerned({ providerId, cwd }: Session): boolean {
  return cwd !== '' && providerId === CLAUDE_PROVIDER_ID
}

/** People with several accounts give each of them a folder. The agent finds a relative one from where it starts. */
function findSettingsFolder({ cwd, env }: Session, resolveFrom: typeof resolve): string {
  const own = env?.CLAUDE_CONFIG_DIR
  return own ? resolveFrom(cwd, own) : ''
}

/** On Windows, the agent's versions differ in whether they look for a folder with backslashes or with "/". */
function localNames(folder: string, platform: NodeJS.Platform): string[] {
  const windowsPath = platform === 'win32' && win32.resolve(folder)
  return windowsPath ? [windowsPath, windowsPath.replaceAll('\\', '/')] : [resolve(folder)]
}

function remoteName(path: string, { remoteFs }: Host): Promise<string> {
  return remoteFs.realPath(path).catch(() => posix.resolve('/', path))
}

function localPlace(folder: string, settingsFolder: string, homedir: string): Place {
  const path = join(settingsFolder || homedir, CLAUDE_CONFIG_NAME)
  return { machine: 'local', folder, settingsFolder, openConfig: async () => ({ path, file: localConfig(path) }) }
}

async function openRemoteConfig(settingsFolder: string, { ctx, remoteFs, homedir }: Host): Promise<Config> {
  const path = posix.join(settingsFolder || homedir || (await resolveRemoteHome(ctx)), CLAUDE_CONFIG_NAME)
  return { path, file: remoteConfig(path, remoteFs, ctx) }
}

async function takeBack(place: Place): Promise<void> {
  if (isOwnMark(place)) await change(place, distrust)
}

type Change = (place: Place, file: ConfigFile) => Promise<boolean>

/** `attempt` returns false when the file was changed meanwhile, since running agents write it too. */
async function change(place: Place, attempt: Change): Promise<void> {
  const { path, file } = await place.openConfig()
  const tryAll = async () => {
    while (!(await attempt(place, file)));
  }
  await inTurn(path, async () => {
    try {
      await (place.machine === 'local' ? whileClaudeWaits(path, tryAll) : tryAll())
    } catch (error) {
      log.warn('ClaudeTrustService: failed to auto-trust worktree', { folder: place.folder, error: String(error) })
    }
  })
}

async function trust(place: Place, file: ConfigFile): Promise<boolean> {
  const config = parseConfig(await file.read())
  if (!config) return true
  const trusting = withTrustedProject(config.value, place.folder)
  if (!trusting) return true
  const changed = config.withValue(trusting)
  if (isTrusted(config.value, place.folder)) return file.replace(changed)
  // Stored first, so that no mark of ours can pass for the person's.
  rememberMark(place)
  let isDone = false
  try {
    isDone = await file.replace(changed)
  } finally {
    if (!isDone) forgetMark(place)
  }
  return isDone
}

async function distrust(place: Place, file: ConfigFile): Promise<boolean> {
  const config = parseConfig(await file.read())
  if (!config) return true
  const asking = withoutTrustedProject(config.value, place.folder)
  if (asking && !(await file.replace(config.withValue(asking)))) return false
  forgetMark(place)
  return true
}

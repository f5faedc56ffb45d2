import { join, posix, resolve, win32 } from 'node:path'

import type { AppSettings } from '#shared/settings.ts'

import { log } from '../../core/log/index.ts'
import { type IExecutionContext, resolveRemoteHome } from '../../host/exec/index.ts'
import { inTurn, whileClaudeWaits } from '../config-files/index.ts'
import { type ConfigFile, localConfig, remoteConfig, type RemoteFiles } from './config-file.ts'
import { forgetMark, isOwnMark, rememberMark, type MarkedFolder } from './own-marks.ts'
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
}

interface Host {
  connectionId: string
  ctx: IExecutionContext
  /** Has to reach the whole host. */
  remoteFs: RemoteFiles
}

/** Where the agent keeps whether it trusts a folder. */
interface Place extends MarkedFolder {
  /** Fails only when the host does not tell the person's home folder. */
  openConfig: () => Promise<{ path: string; file: ConfigFile }>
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
    for (const place of localPlaces(session.cwd, homedir, this.#platform)) await this.#update(place, session)
  }

  /** Fails only when the host does not tell the person's home folder. */
  async maybeAutoTrustSsh({ connectionId, ctx, remoteFs, ...session }: Session & Host): Promise<void> {
    if (isConcerned(session))
      await this.#update(await remotePlace(session.cwd, { connectionId, ctx, remoteFs }), session)
  }

  /** For a folder that was removed, since another branch may get a folder of this name. */
  async forgetLocal(folder: string, homedir: string): Promise<void> {
    for (const place of localPlaces(folder, homedir, this.#platform)) await takeBack(place)
  }

  async forgetSsh(folder: string, host: Host): Promise<void> {
    await takeBack(await remotePlace(folder, host))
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

/** On Windows, the agent's versions differ in whether they look for a folder with backslashes or with "/". */
function localPlaces(folder: string, homedir: string, platform: NodeJS.Platform): Place[] {
  const path = join(homedir, CLAUDE_CONFIG_NAME)
  const windowsPath = platform === 'win32' && win32.resolve(folder)
  const names = windowsPath ? [windowsPath, windowsPath.replaceAll('\\', '/')] : [resolve(folder)]
  const openConfig = async () => ({ path, file: localConfig(path) })
  return names.map(name => ({ machine: 'local', folder: name, openConfig }))
}

async function remotePlace(path: string, { connectionId: machine, ctx, remoteFs }: Host): Promise<Place> {
  const folder = await remoteFs.realPath(path).catch(() => posix.resolve('/', path))
  const openConfig = async () => {
    const config = posix.join(await resolveRemoteHome(ctx), CLAUDE_CONFIG_NAME)
    return { path: config, file: remoteConfig(config, remoteFs, ctx) }
  }
  return { machine, folder, openConfig }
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
  const text = await file.read()
  const config = parseConfig(text)
  if (!config) return true
  const trusting = withTrustedProject(config.value, place.folder)
  if (!trusting) return true
  const changed = config.withValue(trusting)
  if (isTrusted(config.value, place.folder)) return replace(file, text, changed)
  // Stored first, so that no mark of ours can pass for the person's.
  rememberMark(place)
  let isDone = false
  try {
    isDone = await replace(file, text, changed)
  } finally {
    if (!isDone) forgetMark(place)
  }
  return isDone
}

async function distrust(place: Place, file: ConfigFile): Promise<boolean> {
  const text = await file.read()
  const config = parseConfig(text)
  if (!config) return true
  const asking = withoutTrustedProject(config.value, place.folder)
  if (asking && !(await replace(file, text, config.withValue(asking)))) return false
  forgetMark(place)
  return true
}

function replace(file: ConfigFile, text: string | undefined, changed: string): Promise<boolean> {
  return file.replace(changed, async () => (await file.read()) === text)
}

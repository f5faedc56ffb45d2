import { join, posix, resolve } from 'node:path'

import type { AppSettings } from '#shared/settings.ts'

import { log } from '../../core/log/index.ts'
import { type IExecutionContext, resolveRemoteHome } from '../../host/exec/index.ts'
import { inTurn, updateJson } from '../config-files/index.ts'
import { type ConfigFile, localConfig, remoteConfig, type RemoteFiles } from './config-file.ts'
import { parseConfig, withTrustedProject } from './trusted-projects.ts'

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

/** Marks new worktrees as trusted in Claude Code's configuration, unless the person wants to be asked. */
export class ClaudeTrustService {
  readonly #getTaskSettings: () => AppSettings['tasks']

  constructor({ getTaskSettings }: { getTaskSettings: () => AppSettings['tasks'] }) {
    this.#getTaskSettings = getTaskSettings
  }

  /** Problems with the configuration file are only logged. */
  async maybeAutoTrustLocal(session: Session & { homedir: string }): Promise<void> {
    const { cwd, homedir } = session
    if (!(await this.#shouldAutoTrust(session))) return
    const path = join(homedir, CLAUDE_CONFIG_NAME)
    await ensureTrusted(resolve(cwd), path, localConfig(path))
  }

  /** Fails only when the host does not tell the person's home folder. `remoteFs` has to reach the whole host. */
  async maybeAutoTrustSsh(session: Session & { ctx: IExecutionContext; remoteFs: RemoteFiles }): Promise<void> {
    const { cwd, ctx, remoteFs } = session
    if (!(await this.#shouldAutoTrust(session))) return
    const folder = await remoteFs.realPath(cwd).catch(() => posix.resolve('/', cwd))
    const path = posix.join(await resolveRemoteHome(ctx), CLAUDE_CONFIG_NAME)
    await ensureTrusted(folder, path, remoteConfig(path, remoteFs, ctx))
  }

  async #shouldAutoTrust({ providerId, cwd, bringsSettings }: Session): Promise<boolean> {
    if (!cwd || providerId !== CLAUDE_PROVIDER_ID || !this.#getTaskSettings().autoTrustWorktrees) return false
    return !(await bringsSettings?.())
  }
}

function ensureTrusted(folder: string, path: string, file: ConfigFile): Promise<void> {
  return inTurn(path, async () => {
    try {
      while (!(await addTrust(folder, file)));
    } catch (error) {
      log.warn('ClaudeTrustService: failed to auto-trust worktree', { folder, error: String(error) })
    }
  })
}

/** Returns false when the file was changed meanwhile, since running agents write it too. */
async function addTrust(folder: string, file: ConfigFile): Promise<boolean> {
  const text = await file.read()
  const config = parseConfig(text)
  const trusting = config && withTrustedProject(config, folder)
  if (!trusting) return true
  return file.replace(updateJson(text ?? '', trusting), async () => (await file.read()) === text)
}

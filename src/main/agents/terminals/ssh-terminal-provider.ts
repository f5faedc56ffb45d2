import type { TerminalRecord } from '#shared/terminals.ts'

import { log } from '../../core/log/index.ts'
import { sshConnectionManager, type SshClientProxy } from '../../host/ssh/index.ts'
import {
  findShellSetup,
  makeTmuxSessionName,
  openSsh2Pty,
  type EndedRun,
  type SpawnCommand,
} from '../programs/index.ts'
import type { IPtySession, TerminalSize } from '../pty/index.ts'
import { TerminalSessions, terminalSupport } from './terminal-sessions.ts'
import type { TerminalProviderOptions, TerminalRun, TerminalSpawnPolicy } from './types.ts'

interface SshTerminalProviderOptions extends TerminalProviderOptions {
  proxy: SshClientProxy
  connectionId: string
}

export class SshTerminalProvider extends TerminalSessions {
  override readonly shellSyntax = 'posix'
  protected override readonly probesDevServers = false
  readonly #proxy: SshClientProxy
  readonly #connectionId: string
  /** The person's terminals. They come back with the connection, in the size they had. */
  readonly #tracked = new Map<string, { terminal: TerminalRecord; size?: TerminalSize; policy: TerminalSpawnPolicy }>()
  #stopListening: (() => void) | undefined

  constructor({ proxy, connectionId, ...options }: SshTerminalProviderOptions, support = terminalSupport) {
    super('Ssh', options, support)
    this.#proxy = proxy
    this.#connectionId = connectionId
  }

  override async spawnWithPolicy(
    terminal: TerminalRecord,
    size: TerminalSize | undefined,
    command: SpawnCommand | undefined,
    policy: TerminalSpawnPolicy,
  ): Promise<void> {
    if (policy.trackForRehydrate) {
      this.#stopListening ??= sshConnectionManager.onConnected(connectionId => {
        if (connectionId === this.#connectionId) void this.rehydrate()
      })
      this.#tracked.set(terminal.id, { terminal, size, policy })
    }
    await super.spawnWithPolicy(terminal, size, command, policy)
  }

  override async killTerminal(terminalId: string): Promise<void> {
    this.#tracked.delete(terminalId)
    if (this.#tracked.size === 0) this.#forgetAll()
    await super.killTerminal(terminalId)
  }

  override async detachAll(): Promise<void> {
    this.#forgetAll()
    await super.detachAll()
  }

  override async destroyAll(): Promise<void> {
    this.#forgetAll()
    await super.destroyAll()
  }

  /**
   * Starts all of the person's terminals that do not run. What is typed meanwhile is not kept, since its beginning may
   * have been lost with the connection.
   */
  async rehydrate(): Promise<void> {
    await Promise.all(
      [...this.#tracked.values()].map(async ({ terminal, size, policy }) => {
        try {
          await this.spawnWithPolicy(terminal, size, undefined, policy)
        } catch (error) {
          const context = { terminalId: terminal.id, error: String(error) }
          log.error('SshTerminalProvider: rehydrate failed', context)
        }
      }),
    )
  }

  protected override async open(sessionId: string, run: TerminalRun): Promise<IPtySession | undefined> {
    const { command, size, terminal, respawns } = run
    // It comes back with the connection.
    if (respawns > 0 && !this.#proxy.isConnected && this.#tracked.has(terminal.id)) return undefined
    const { taskPath: cwd, tmux, taskEnvVars: env } = this.options
    const opened = await openSsh2Pty(this.#proxy, {
      id: sessionId,
      config: {
        cwd,
        shellSetup: findShellSetup(this.options),
        tmuxSessionName: tmux ? makeTmuxSessionName(sessionId) : undefined,
        ...(command?.kind === 'shell-line' ? { command: command.commandLine } : command),
      },
      ...size,
      env,
    })
    if (opened.success) return opened.data
    log.error('SshTerminalProvider: failed to open SSH channel', { sessionId, error: opened.error.message })
    return undefined
  }

  protected override onEnd({ run: { terminal }, size }: EndedRun<TerminalRun>): void {
    const tracked = this.#tracked.get(terminal.id)
    if (tracked) tracked.size = size
  }

  #forgetAll(): void {
    this.#tracked.clear()
    this.#stopListening?.()
    this.#stopListening = undefined
  }
}

import type { ClientChannel } from 'ssh2'

import { errorMessage } from '#shared/error-message.ts'
import type { PtyExitInfo } from '#shared/events.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { log } from '../../core/log/index.ts'
import { quoteShellArg, type RemoteShellProfile, type SshClientProxy } from '../../host/ssh/index.ts'
import { normalizeSignal, type IPtySession, type TerminalSize } from '../pty/index.ts'
import { endProgramsNamed, nameForHost } from './lost-programs.ts'
import { argvToPosixShellLine, type ShellLine } from './shell-quoting.ts'
import { buildTmuxShellLine } from './tmux.ts'

export interface SshSessionConfig {
  /** Absolute, on the host. */
  cwd: string
  shellSetup?: string
  tmuxSessionName?: string
  /** A program if there are `args`, else a line for the shell. Without a command the person's own shell runs. */
  command?: string
  args?: string[]
}

/** The line that the person's shell on the host has to run. */
export function resolveSshCommand(config: SshSessionConfig, { shell }: RemoteShellProfile): ShellLine {
  const { cwd, shellSetup, tmuxSessionName, command, args } = config
  const isInteractive = command === undefined
  const program = args && !isInteractive ? argvToPosixShellLine(command, args) : { line: command, env: {} }
  const wanted = program.line ?? `exec ${quoteShellArg(shell)} -il`
  const line = shellSetup ? `${shellSetup} && ${wanted}` : wanted
  const session = tmuxSessionName ? buildTmuxShellLine(tmuxSessionName, line, { shell, isInteractive }) : line
  return { line: `cd ${quoteShellArg(cwd)} && ${session}`, env: program.env }
}

interface OpenOptions extends TerminalSize {
  id: string
  config: SshSessionConfig
  env?: Record<string, string>
}

/** Throws while the connection is down, but returns an error when the host refuses another terminal. */
export async function openSsh2Pty(
  proxy: SshClientProxy,
  { id, config, cols, rows, env: ownEnv }: OpenOptions,
): Promise<Result<Ssh2PtySession, { kind: 'channel-open-failed'; message: string }>> {
  const { line, env: argEnv } = resolveSshCommand(config, await proxy.getRemoteShellProfile())
  const env = { ...ownEnv, ...argEnv }
  // Ends a copy of the program that a lost connection left behind. Tmux sessions are joined again, and an extra shell
  // does no harm.
  const name = config.command && !config.tmuxSessionName ? nameForHost(id) : undefined
  const text = name ? `${endProgramsNamed(name)}; ${line}` : line
  try {
    return ok(new Ssh2PtySession(id, await proxy.openTerminal(text, { cols, rows, env, name }), { cols, rows }))
  } catch (error) {
    return err({ kind: 'channel-open-failed', message: errorMessage(error) })
  }
}

/** A program in a terminal on an SSH host. */
export class Ssh2PtySession implements IPtySession {
  readonly id: string
  size: TerminalSize
  readonly #channel: ClientChannel
  #isClosed = false

  constructor(id: string, channel: ClientChannel, size: TerminalSize) {
    this.id = id
    this.size = size
    this.#channel = channel
    channel.setEncoding('utf8')
    // Terminals have no error output, but the channel closes only after that stream has been read.
    channel.stderr.resume()
    channel.on('close', () => (this.#isClosed = true))
    channel.on('error', (error: unknown) => log.warn('Ssh2PtySession: channel error', { id, error: String(error) }))
  }

  write(data: string): void {
    if (!this.#isClosed) this.#channel.write(data)
  }

  resize(cols: number, rows: number): void {
    try {
      this.#channel.setWindow(rows, cols, 0, 0)
      this.size = { cols, rows }
    } catch (error) {
      log.warn('Ssh2PtySession:resize failed', { cols, rows, error: String(error) })
    }
  }

  kill(): void {
    try {
      this.#channel.close()
    } catch {
      // The connection is gone, and the program with it.
    }
  }

  pause(): void {
    this.#channel.pause()
  }

  resume(): void {
    this.#channel.resume()
  }

  onData(handler: (data: string) => void): void {
    this.#channel.on('data', handler)
  }

  onExit(handler: (info: PtyExitInfo) => void): void {
    this.#channel.on('close', (code?: number | null, signal?: string) =>
      handler({ exitCode: code ?? undefined, signal: normalizeSignal(signal) }),
    )
  }
}

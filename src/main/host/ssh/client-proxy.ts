import type { Client, ClientChannel, SFTPWrapper } from 'ssh2'

import { RENEWAL_TIMEOUT_MS } from '../shell-env/index.ts'
import { SshConnectionError } from './errors.ts'
import { openShell, startPlain } from './open-shell.ts'
import { captureRemoteShellProfile } from './profile.ts'
import { openRemoteCommand, runRemoteCommand, type RemoteResult, type RemoteRunOptions } from './remote-command.ts'
import { buildShellInput, buildTerminalInput, startsPlain, type RemoteShellProfile } from './remote-shell.ts'
import { SshSessions, type Session } from './sessions.ts'
import { WaitingShells } from './waiting-shells.ts'

/** About as many commands often run at once. */
const WAITING_SHELLS = 8

const NOT_BEGUN = 'The shell of this host ends before it runs a command.\n'

/**
 * The handle of one SSH connection, which stays the same when the connection drops and comes back. Hold this and never
 * the client: each operation takes the client that is live when it starts, and fails when there is none.
 */
export class SshClientProxy {
  #client?: Client
  #sessions?: SshSessions
  #shells?: WaitingShells
  #terminals?: WaitingShells
  #profile?: Promise<RemoteShellProfile>
  #sftp?: Promise<SFTPWrapper>
  /** Also counts for the next connection, so that its terminals come back sooner. */
  readonly #plainUntil = { command: 0, terminal: 0 }

  get client(): Client {
    if (!this.#client) throw notAvailable()
    return this.#client
  }

  get isConnected(): boolean {
    return this.#client !== undefined
  }

  /** Whether there is a shell for what could also be done without one, and another for the next command. */
  get hasFreeShells(): boolean {
    return this.#shells !== undefined && this.#shells.ready > 1
  }

  /**
   * `connectMore` opens a further connection to the same host, where one has no room for all that runs. A connection for
   * a few commands does without, and also without shells that wait for the next ones.
   */
  update(client: Client, connectMore?: () => Promise<Client>): void {
    if (client === this.#client) return
    this.invalidate()
    this.#client = client
    this.#sessions = new SshSessions(client, connectMore ?? noFurther)
    if (!connectMore) return
    this.#shells = new WaitingShells(this.#sessions, WAITING_SHELLS)
    this.#terminals = new WaitingShells(this.#sessions, 1, { keepsOutput: true })
  }

  invalidate(): void {
    this.#shells?.end()
    this.#shells = undefined
    this.#terminals?.end()
    this.#terminals = undefined
    this.#sessions?.end()
    this.#sessions = undefined
    this.#client = undefined
    this.#profile = undefined
    this.#sftp = undefined
  }

  async cutIfSilent(patienceMs: number): Promise<void> {
    await this.#sessions?.cutIfSilent(patienceMs)
  }

  /** The person's shell and environment on the host, read once for each connection. */
  async getRemoteShellProfile(): Promise<RemoteShellProfile> {
    const sessions = this.#sessions
    if (!sessions) throw notAvailable()
    this.#profile ??= captureRemoteShellProfile(runIn(sessions)).then(profile => this.#use(profile, sessions))
    return this.#profile
  }

  #use(captured: Omit<RemoteShellProfile, 'plainUntil'>, sessions: SshSessions): RemoteShellProfile {
    const profile = { ...captured, plainUntil: this.#plainUntil }
    if (sessions === this.#sessions) {
      this.#terminals?.start((session, signal) => openShell(session, profile, 'terminal', signal))
      this.#shells?.start((session, signal) => openShell(session, profile, 'command', signal))
    }
    return profile
  }

  /**
   * Reads the profile again, since installers change it. The old one is used until then. Returns whether programs are
   * found in other folders now.
   */
  async renewRemoteShellProfile(): Promise<boolean> {
    const sessions = this.#sessions
    if (!sessions) return false
    const { env } = await this.getRemoteShellProfile()
    const profile = await captureRemoteShellProfile(runIn(sessions), RENEWAL_TIMEOUT_MS)
    if (!profile.isWhole || sessions !== this.#sessions) return false
    this.#profile = Promise.resolve(this.#use(profile, sessions))
    return profile.env.PATH !== env.PATH
  }

  /**
   * The connection's shared SFTP session. Call this each time instead of keeping it, since a closed session is opened
   * again.
   */
  async getSftp(): Promise<SFTPWrapper> {
    if (this.#sftp) return this.#sftp
    const forget = () => {
      if (this.#sftp === session) this.#sftp = undefined
    }
    const session = this.#open(openSftp)
    session.then(sftp => sftp.on('close', forget), forget)
    this.#sftp = session
    return session
  }

  /** Runs a shell text in the person's login shell on the host, with `env` added to its environment. */
  async exec(
    command: string,
    options: RemoteRunOptions & { env?: Record<string, string> } = {},
  ): Promise<RemoteResult> {
    const profile = await this.getRemoteShellProfile()
    const input = buildShellInput(profile, command, options.env)
    options.signal?.throwIfAborted()
    this.#terminals?.stay()
    const shell = this.#shells?.take()
    if (shell) {
      const result = await runRemoteCommand(shell.client, shell.open, input, options)
      if (result.hasBegun) return result
      // The host has ended the shell while it waited.
    }
    for (;;) {
      const isPlain = startsPlain(profile, 'command')
      const result = await this.#open(session =>
        runRemoteCommand(session.client, () => openShell(session, profile, 'command'), input, options),
      )
      if (result.hasBegun || result.signal) return result
      // A shell can end with any status, also with that of a success.
      if (isPlain) return { ...result, exitCode: result.exitCode || 126, stderr: result.stderr || NOT_BEGUN }
      // Login files can also replace what a shell needs to read the command, such as `head`, by functions.
      startPlain(profile, 'command')
      this.#shells?.end()
    }
  }

  /** Runs a shell text in a terminal and returns its channel. `name` appears in the host's list of processes. */
  async openTerminal(
    command: string,
    { cols, rows, ...options }: { cols: number; rows: number; env?: Record<string, string>; name?: string },
  ): Promise<ClientChannel> {
    const profile = await this.getRemoteShellProfile()
    let channel = await this.#terminals?.take()?.open()
    while (!channel) channel = await this.#open(session => openShell(session, profile, 'terminal'))
    channel.setWindow(rows, cols, 0, 0)
    // The host may have refused the terminal at once.
    if (channel.writable) channel.write(buildTerminalInput(profile, command, options))
    return channel
  }

  async #open<T>(open: (session: Session) => Promise<T>): Promise<T> {
    if (!this.#sessions) throw notAvailable()
    return this.#sessions.open(open)
  }
}

function runIn(sessions: SshSessions) {
  return (line: string, timeout: number) =>
    sessions.open(session => runRemoteCommand(session.client, () => openRemoteCommand(session, line), {}, { timeout }))
}

async function openSftp({ client, hold }: Session): Promise<SFTPWrapper> {
  const opening = new Promise<SFTPWrapper>((resolve, reject) =>
    client.sftp((error, opened) => (error ? reject(error) : resolve(opened))),
  )
  const sftp = await hold(opening)
  // An invalid answer closes the session. Without a listener the error would also end the program.
  return sftp.on('error', () => {})
}

function notAvailable(): SshConnectionError {
  return new SshConnectionError('SSH connection is not available')
}

async function noFurther(): Promise<never> {
  throw new Error('This connection is the only one')
}

import type { Client, ClientChannel, SFTPWrapper } from 'ssh2'

import { RENEWAL_TIMEOUT_MS } from '../shell-env/index.ts'
import { SshConnectionError } from './errors.ts'
import { captureRemoteShellProfile } from './profile.ts'
import { openRemoteCommand, runRemoteCommand, type RemoteResult, type RemoteRunOptions } from './remote-command.ts'
import { buildRemoteShellCommand, TERMINAL_MODES, type RemoteCommand, type RemoteShellProfile } from './remote-shell.ts'
import { SshSessions, type Session } from './sessions.ts'

/**
 * The handle of one SSH connection, which stays the same when the connection drops and comes back. Hold this and never
 * the client: each operation takes the client that is live when it starts, and fails when there is none.
 */
export class SshClientProxy {
  #client?: Client
  #sessions?: SshSessions
  #profile?: Promise<RemoteShellProfile>
  #sftp?: Promise<SFTPWrapper>

  get client(): Client {
    if (!this.#client) throw notAvailable()
    return this.#client
  }

  get isConnected(): boolean {
    return this.#client !== undefined
  }

  /** `connectMore` opens a further connection to the same host, where one has no room for all that runs. */
  update(client: Client, connectMore: () => Promise<Client> = noFurther): void {
    if (client === this.#client) return
    this.invalidate()
    this.#client = client
    this.#sessions = new SshSessions(client, connectMore)
  }

  invalidate(): void {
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
    this.#profile ??= captureRemoteShellProfile(runIn(sessions))
    return this.#profile
  }

  /**
   * Reads the profile again, since installers change it. The old one is used until then. Returns whether programs are
   * found in other folders now.
   */
  async renewRemoteShellProfile(): Promise<boolean> {
    const sessions = this.#sessions
    if (!sessions) return false
    const { env } = await this.getRemoteShellProfile()
    const timeouts = { shellTimeout: RENEWAL_TIMEOUT_MS, envTimeout: RENEWAL_TIMEOUT_MS }
    const profile = await captureRemoteShellProfile(runIn(sessions), timeouts)
    if (!profile.isWhole || sessions !== this.#sessions) return false
    this.#profile = Promise.resolve(profile)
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
    const line = buildRemoteShellCommand(await this.getRemoteShellProfile(), command, options.env)
    return this.#open(session => runRemoteCommand(session, line, options))
  }

  /** Runs a shell text in a terminal and returns its channel. `name` appears in the host's list of processes. */
  async openTerminal(
    command: string,
    { cols, rows, env, name }: { cols: number; rows: number; env?: Record<string, string>; name?: string },
  ): Promise<ClientChannel> {
    const line = buildRemoteShellCommand(await this.getRemoteShellProfile(), command, env, { terminal: true, name })
    const pty = { term: 'xterm-256color', cols, rows, width: 0, height: 0, modes: TERMINAL_MODES }
    return this.#open(session => openRemoteCommand(session, line, pty))
  }

  async #open<T>(open: (session: Session) => Promise<T>): Promise<T> {
    if (!this.#sessions) throw notAvailable()
    return this.#sessions.open(open)
  }
}

function runIn(sessions: SshSessions) {
  return (command: RemoteCommand, timeout: number) =>
    sessions.open(session => runRemoteCommand(session, command, { timeout }))
}

async function openSftp({ client, hold }: Session): Promise<SFTPWrapper> {
  const sftp = await new Promise<SFTPWrapper>((resolve, reject) =>
    client.sftp((error, opened) => (error ? reject(error) : resolve(opened))),
  )
  sftp.once('close', hold())
  // An invalid answer closes the session. Without a listener the error would also end the program.
  return sftp.on('error', () => {})
}

function notAvailable(): SshConnectionError {
  return new SshConnectionError('SSH connection is not available')
}

async function noFurther(): Promise<never> {
  throw new Error('This connection is the only one')
}

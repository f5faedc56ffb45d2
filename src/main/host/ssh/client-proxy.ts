import type { Client, ClientChannel, SFTPWrapper } from 'ssh2'

import { SshConnectionError } from './errors.ts'
import { captureRemoteShellProfile } from './profile.ts'
import { openRemoteCommand, runRemoteCommand, type RemoteResult, type RemoteRunOptions } from './remote-command.ts'
import { buildRemoteShellCommand, TERMINAL_MODES, type RemoteShellProfile } from './remote-shell.ts'

/**
 * The handle of one SSH connection, which stays the same when the connection drops and comes back. Hold this and never
 * the client: each operation takes the client that is live when it starts, and fails when there is none.
 */
export class SshClientProxy {
  #client?: Client
  #profile?: Promise<RemoteShellProfile>
  #sftp?: Promise<SFTPWrapper>

  get client(): Client {
    if (!this.#client) throw new SshConnectionError('SSH connection is not available')
    return this.#client
  }

  get isConnected(): boolean {
    return this.#client !== undefined
  }

  update(client: Client): void {
    if (client !== this.#client) this.invalidate()
    this.#client = client
  }

  invalidate(): void {
    this.#client = undefined
    this.#profile = undefined
    this.#sftp = undefined
  }

  /** The person's shell and environment on the host, asked for once a connection. */
  async getRemoteShellProfile(): Promise<RemoteShellProfile> {
    const client = this.client
    this.#profile ??= captureRemoteShellProfile(client)
    return this.#profile
  }

  /**
   * The connection's SFTP session, opened anew after it has closed. All share the one: hosts allow few sessions on a
   * connection, commands and terminals included.
   */
  async getSftp(): Promise<SFTPWrapper> {
    const client = this.client
    if (!this.#sftp) {
      const session = new Promise<SFTPWrapper>((resolve, reject) =>
        client.sftp((error, sftp) => (error ? reject(error) : resolve(sftp))),
      )
      this.#sftp = session
      const forget = () => {
        if (this.#sftp === session) this.#sftp = undefined
      }
      session.then(sftp => sftp.on('close', forget), forget)
    }
    return this.#sftp
  }

  /** Runs a shell text in the person's login shell on the host, with `env` over the environment that it builds. */
  async exec(
    command: string,
    options: RemoteRunOptions & { env?: Record<string, string> } = {},
  ): Promise<RemoteResult> {
    const profile = await this.getRemoteShellProfile()
    return runRemoteCommand(this.client, buildRemoteShellCommand(profile, command, options.env), options)
  }

  /** The same in a terminal; the channel carries its input and output. */
  async openTerminal(
    command: string,
    { cols, rows, env }: { cols: number; rows: number; env?: Record<string, string> },
  ): Promise<ClientChannel> {
    const profile = await this.getRemoteShellProfile()
    return openRemoteCommand(this.client, buildRemoteShellCommand(profile, command, env, { terminal: true }), {
      term: 'xterm-256color',
      cols,
      rows,
      width: 0,
      height: 0,
      modes: TERMINAL_MODES,
    })
  }
}

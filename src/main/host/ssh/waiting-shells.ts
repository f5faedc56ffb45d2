import type { Client, ClientChannel } from 'ssh2'

import { endRemoteCommand, openRemoteCommand } from './remote-command.ts'
import type { SshSessions } from './sessions.ts'

/** About as many commands often start at once. */
const WAITING_SHELLS = 6
/** How long they wait for the next command, so that an idle host is not full of them. */
const IDLE_MS = 5 * 60_000

/** A shell on the host that runs the login files, and then waits for its input. */
export interface WaitingShell {
  client: Client
  /** Returns undefined if the host has refused or ended it. */
  open: () => Promise<ClientChannel | undefined>
}

interface Shell extends WaitingShell {
  isOpen: boolean
  /** Keeps its session from being given to others. */
  claim: () => void
}

/**
 * Starts the person's shells on a host before they are needed. So a command costs a single round trip, and does not
 * wait for the login files.
 */
export class WaitingShells {
  readonly #sessions: SshSessions
  /** In the order in which they were started. */
  readonly #shells = new Set<Shell>()
  #line?: string
  /** How many are still to be started, as soon as there is room for them. */
  #missing = 0
  #idle?: NodeJS.Timeout

  constructor(sessions: SshSessions) {
    this.#sessions = sessions
    sessions.onRoom = () => this.#startMissing()
  }

  /** Starts shells with this command line. They replace earlier ones, whose environment may be outdated. */
  start(line: string): void {
    this.end()
    this.#line = line
    this.#fill()
  }

  /** Returns a shell for one command, and starts another one in its place. */
  take(): WaitingShell | undefined {
    const shells = [...this.#shells]
    const shell = shells.find(({ isOpen }) => isOpen) ?? shells[0]
    if (shell) {
      this.#shells.delete(shell)
      shell.claim()
    }
    this.#fill()
    return shell
  }

  end(): void {
    clearTimeout(this.#idle)
    this.#missing = 0
    for (const shell of this.#shells) this.#close(shell)
  }

  #fill(): void {
    clearTimeout(this.#idle)
    this.#idle = setTimeout(() => this.end(), IDLE_MS).unref()
    this.#missing = WAITING_SHELLS - this.#shells.size
    this.#startMissing()
  }

  #startMissing(): void {
    while (this.#missing > 0 && this.#startOne()) this.#missing--
  }

  /** Returns whether there was room for it. */
  #startOne(): boolean {
    const line = this.#line
    const session =
      line === undefined
        ? undefined
        : this.#sessions.openAhead(
            at => openRemoteCommand(at, line),
            () => this.#close(shell),
          )
    if (!session) return false
    const opened = session.opened.then(
      channel => {
        shell.isOpen = true
        // The end of a channel shows only while its output is read.
        channel.resume().stderr.resume()
        channel.once('close', () => this.#shells.delete(shell))
        return channel
      },
      () => {
        this.#shells.delete(shell)
        return undefined
      },
    )
    const open = async () => {
      const channel = await opened
      return channel?.writable ? channel : undefined
    }
    const shell: Shell = { client: session.client, claim: session.claim, open, isOpen: false }
    this.#shells.add(shell)
    return true
  }

  #close(shell: Shell): void {
    this.#shells.delete(shell)
    void shell.open().then(channel => channel && endRemoteCommand(channel))
  }
}

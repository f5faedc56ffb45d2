import { setTimeout as delay } from 'node:timers/promises'

import type { Client } from 'ssh2'

import { SshConnectionError } from './errors.ts'

/** OpenSSH's own limit. A host with a lower one refuses a session, and the connection's limit is known from then on. */
const SESSIONS_PER_CONNECTION = 10
/** How long an idle further connection is kept for the next burst of commands. */
const IDLE_MS = 60_000
/** How long to wait for another session to end, when the host allows no further connection. */
const PATIENCE_MS = 10_000

/** A session on a connection, for one command, terminal or file transfer. */
export interface Session {
  client: Client
  /** Keeps the session in use until the returned function is called, even after the work that opened it has settled. */
  hold: () => () => void
}

interface Line {
  client: Client
  sessions: number
  limit: number
  /** No session is open on this connection. If the host refuses the next one, another connection would not help. */
  isFresh: boolean
  idle?: NodeJS.Timeout
}

/**
 * Opens sessions for commands, terminals and file transfers. A host allows few sessions on one connection, but a person
 * may have twenty agents there. So further connections are opened, and closed when nothing uses them.
 */
export class SshSessions {
  readonly #main: Line
  readonly #further = new Set<Line>()
  readonly #connectMore: () => Promise<Client>
  #growth?: Promise<void>
  #waiting: (() => void)[] = []
  #isOver = false

  constructor(client: Client, connectMore: () => Promise<Client>) {
    this.#main = newLine(client)
    this.#connectMore = connectMore
  }

  async open<T>(open: (session: Session) => Promise<T>): Promise<T> {
    const { line, position, isFirst } = await this.#enter()
    let holders = 0
    const release = () => {
      if (--holders === 0) this.#leave(line)
    }
    const hold = () => {
      holders++
      return release
    }
    const settled = hold()
    try {
      return await open({ client: line.client, hold })
    } catch (error) {
      if (!isRefusal(error) || isFirst) throw error
      // Right after a session has ended, the host may still count it. It has noticed by the next try.
      if (position === 1) line.isFresh = true
      else line.limit = Math.min(line.limit, position - 1)
    } finally {
      settled()
    }
    return this.open(open)
  }

  /** Closes all connections if the host does not answer in time, so that their commands fail instead of waiting. */
  async cutIfSilent(patienceMs: number): Promise<void> {
    const { client } = this.#main
    // Every host answers this request, if only with an error.
    const answer = new Promise<boolean>(resolve => client.unforwardIn('', 0, () => resolve(true)))
    const silence = delay(patienceMs, false, { ref: false })
    if (await Promise.race([answer, silence]).catch(() => false)) return
    for (const line of [this.#main, ...this.#further]) line.client.destroy()
  }

  /** Closes all connections but the first one, which its owner has to end. */
  end(): void {
    this.#isOver = true
    for (const line of this.#further) this.#close(line)
    this.#wake()
  }

  async #enter(): Promise<{ line: Line; position: number; isFirst: boolean }> {
    while (!this.#isOver) {
      const line = [this.#main, ...this.#further].find(({ sessions, limit }) => sessions < limit)
      if (line) {
        const isFirst = line.isFresh
        line.isFresh = false
        clearTimeout(line.idle)
        return { line, position: ++line.sessions, isFirst }
      }
      this.#growth ??= this.#grow().finally(() => (this.#growth = undefined))
      await Promise.race([this.#growth, new Promise<void>(resolve => this.#waiting.push(resolve))])
    }
    throw new SshConnectionError('SSH connection is not available')
  }

  #leave(line: Line): void {
    line.sessions--
    this.#rest(line)
    this.#wake()
  }

  #rest(line: Line): void {
    if (line.sessions === 0 && this.#further.has(line)) line.idle = setTimeout(() => this.#close(line), IDLE_MS)
  }

  /** Removes the connection first, so that nothing new starts on it. */
  #close(line: Line): void {
    this.#further.delete(line)
    clearTimeout(line.idle)
    line.client.end()
  }

  #wake(): void {
    for (const resolve of this.#waiting.splice(0)) resolve()
  }

  async #grow(): Promise<void> {
    try {
      const client = await this.#connectMore()
      if (this.#isOver) {
        client.end()
        return
      }
      const line = newLine(client)
      this.#further.add(line)
      client.once('close', () => this.#close(line))
      this.#rest(line)
    } catch (cause) {
      await new Promise(resolve => setTimeout(resolve, PATIENCE_MS))
      throw new SshConnectionError('The host allows no further session', { cause })
    }
  }
}

function newLine(client: Client): Line {
  return { client, sessions: 0, limit: SESSIONS_PER_CONNECTION, isFresh: true }
}

function isRefusal(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith('(SSH) Channel open failure')
}

import type { EventEmitter } from 'node:events'
import { setTimeout as delay } from 'node:timers/promises'

import type { Client } from 'ssh2'

import { SshConnectionError } from './errors.ts'

/** OpenSSH's own limit. A host with a lower one refuses a session, and the connection's limit is known then. */
const SESSIONS_PER_CONNECTION = 10
/** How long an idle further connection is kept for the next burst of commands. */
const IDLE_MS = 60_000
/**
 * How long a refusal counts. The host may have refused the session only because programs that were told to end were
 * still running.
 */
const REFUSAL_MS = 60_000
/** How long to wait for another session to end, when the host allows no further connection. */
const PATIENCE_MS = 10_000

/** Sessions that are opened ahead leave this many places on a connection to others. */
const FREE_PLACES = 2

/** A session on a connection, for one command, terminal or file transfer. */
export interface Session {
  client: Client
  /** Keeps the session in use until its channel closes, even after the work that opened it has settled. */
  hold: <T extends EventEmitter>(channel: Promise<T>) => Promise<T>
}

/** A session that nobody needs yet. */
interface Spare {
  close: () => void
  isClosing: boolean
}

interface Line {
  client: Client
  sessions: number
  /** Those of the sessions that nobody needs yet. */
  spare: Set<Spare>
  /** How many sessions the host allowed when it refused one, and until when that counts. */
  refusal?: { limit: number; until: number }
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
  /** Whether connections are opened before something has to wait for them. */
  #growsAhead = true
  /** Are called when there is room for a session and nobody waits for it. */
  readonly onRoom: (() => void)[] = []

  constructor(client: Client, connectMore: () => Promise<Client>) {
    this.#main = newLine(client)
    this.#connectMore = connectMore
  }

  async open<T>(open: (session: Session) => Promise<T>): Promise<T> {
    const { line, position, isFirst } = await this.#enter()
    try {
      return await this.#run(line, open)
    } catch (error) {
      if (!isRefusal(error) || isFirst) throw error
      this.#noteRefusal(line, position)
    }
    return this.open(open)
  }

  /**
   * Opens a session ahead of its use, unless there is little room left. Until `claim` is called others can have its
   * place, and `close` is called for that.
   */
  openAhead<T>(
    open: (session: Session) => Promise<T>,
    close: () => void,
  ): { client: Client; opened: Promise<T>; claim: () => void } | undefined {
    const line = this.#findRoomAhead()
    if (!line || this.#isOver) return undefined
    line.isFresh = false
    const spare = { close, isClosing: false }
    line.spare.add(spare)
    const position = ++line.sessions
    const opened = this.#run(line, open, spare).catch((error: unknown) => {
      if (isRefusal(error)) this.#noteRefusal(line, position)
      throw error
    })
    const claim = () => {
      line.spare.delete(spare)
      this.#use(line)
    }
    return { client: line.client, opened, claim }
  }

  /**
   * Opens a further connection if there is no room to open sessions ahead of their use. It closes when it is not used.
   */
  growAhead(): void {
    // On a host that allows few sessions, nearly every command would open one more connection.
    const isLimited = limitOf(this.#main) < SESSIONS_PER_CONNECTION
    if (this.#growth || this.#isOver || !this.#growsAhead || isLimited || this.#findRoomAhead()) return
    // Another login may need a new code from the person. Many that fail could lock the account, so there is only one.
    this.#growSoon().catch(() => (this.#growsAhead = false))
  }

  /** Closes all connections if the host does not answer in time, so that their commands fail instead of waiting. */
  async cutIfSilent(patienceMs: number): Promise<void> {
    const { client } = this.#main
    // Every host answers this request, if only with an error.
    const answer = new Promise<boolean>(resolve => client.unforwardIn('', 0, () => resolve(true)))
    const silence = delay(patienceMs, false, { ref: false })
    if (await Promise.race([answer, silence]).catch(() => false)) return
    for (const line of this.#lines) line.client.destroy()
  }

  /** Closes all connections but the first one, which its owner has to end. */
  end(): void {
    this.#isOver = true
    for (const line of this.#further) this.#close(line)
    this.#wake()
  }

  get #lines(): Line[] {
    return [this.#main, ...this.#further]
  }

  #findRoomAhead(): Line | undefined {
    return this.#lines.find(line => line.sessions + FREE_PLACES < limitOf(line))
  }

  async #enter(): Promise<{ line: Line; position: number; isFirst: boolean }> {
    const findRoom = () => this.#lines.find(each => each.sessions < limitOf(each))
    while (!this.#isOver) {
      const line = findRoom()
      if (line) {
        const isFirst = line.isFresh
        line.isFresh = false
        this.#use(line)
        const position = ++line.sessions
        // The next one then need not wait for its place.
        if (!findRoom()) this.#free(1)
        return { line, position, isFirst }
      }
      const left = new Promise<void>(resolve => this.#waiting.push(resolve))
      if (this.#free(this.#waiting.length)) {
        await left
      } else {
        await Promise.race([this.#growSoon(), left])
      }
    }
    throw new SshConnectionError('SSH connection is not available')
  }

  /** Closes sessions that nobody needs yet, until so many places become free. Returns whether any does. */
  #free(places: number): boolean {
    const spare = this.#lines.flatMap(line => [...line.spare])
    const open = spare.filter(({ isClosing }) => !isClosing)
    const closing = spare.length - open.length
    for (const one of open.slice(0, Math.max(0, places - closing))) {
      one.isClosing = true
      one.close()
    }
    return spare.length > 0
  }

  async #run<T>(line: Line, open: (session: Session) => Promise<T>, spare?: Spare): Promise<T> {
    const { client } = line
    let holders = 1
    const release = () => {
      if (--holders > 0) return
      if (spare) line.spare.delete(spare)
      this.#leave(line)
    }
    const hold = async <C extends EventEmitter>(opening: Promise<C>) => {
      holders++
      try {
        const channel = await opening
        // The host counts a closed session until it has read that we have closed it too.
        channel.once('close', () => afterAnswer(client, release))
        return channel
      } catch (error) {
        release()
        throw error
      }
    }
    try {
      return await open({ client, hold })
    } finally {
      release()
    }
  }

  #noteRefusal(line: Line, position: number): void {
    // Right after a session has ended, the host may still count it. It has noticed by the next try.
    if (position === 1) line.isFresh = true
    else line.refusal = { limit: Math.min(limitOf(line), position - 1), until: performance.now() + REFUSAL_MS }
  }

  #use(line: Line): void {
    clearTimeout(line.idle)
    line.idle = undefined
  }

  #leave(line: Line): void {
    line.sessions--
    this.#rest(line)
    this.#offerRoom()
    this.#wake()
  }

  /** Sessions that nobody needs yet don't keep a further connection open. */
  #rest(line: Line): void {
    if (line.sessions > line.spare.size || !this.#further.has(line)) return
    line.idle ??= setTimeout(() => this.#close(line), IDLE_MS)
  }

  /** Removes the connection first, so that nothing new starts on it. */
  #close(line: Line): void {
    this.#further.delete(line)
    clearTimeout(line.idle)
    for (const { close } of line.spare) close()
    line.client.end()
  }

  #offerRoom(): void {
    if (this.#waiting.length === 0) for (const listener of this.onRoom) listener()
  }

  #wake(): void {
    for (const resolve of this.#waiting.splice(0)) resolve()
  }

  #growSoon(): Promise<void> {
    this.#growth ??= this.#grow().finally(() => (this.#growth = undefined))
    return this.#growth
  }

  async #grow(): Promise<void> {
    try {
      const client = await this.#connectMore()
      if (this.#isOver) {
        client.end()
        return
      }
      // The host's limit is probably the same on each connection.
      const line = { ...newLine(client), refusal: this.#main.refusal }
      this.#further.add(line)
      client.once('close', () => this.#close(line))
      this.#rest(line)
      this.#offerRoom()
    } catch (cause) {
      await new Promise(resolve => setTimeout(resolve, PATIENCE_MS))
      throw new SshConnectionError('The host allows no further session', { cause })
    }
  }
}

function newLine(client: Client): Line {
  return { client, sessions: 0, spare: new Set(), isFresh: true }
}

function limitOf({ refusal }: Line): number {
  return refusal && performance.now() < refusal.until ? refusal.limit : SESSIONS_PER_CONNECTION
}

/** Calls `then` when the host has read all that was sent until now, or the connection is over. */
export function afterAnswer(client: Client, then: () => void): void {
  try {
    client.unforwardIn('', 0, then)
  } catch {
    // The connection is over.
    then()
  }
}

function isRefusal(error: unknown): boolean {
  return error instanceof Error && error.message.startsWith('(SSH) Channel open failure')
}

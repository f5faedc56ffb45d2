import { spawn, type ChildProcess } from 'node:child_process'
import type { Readable, Writable } from 'node:stream'

import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

/** Long enough for a busy machine. A browser that has not answered by then never will. */
const ANSWER_MS = 60_000
/** Time for the browser to write cookies and storage to the disk, even on a busy machine. */
const CLOSE_MS = 10_000

/** The browser runs, but has not answered a command in time. */
export class SilentBrowser extends Error {}

interface Waiting {
  method: string
  sessionId?: string
  resolve: (result: never) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

interface Message {
  id?: number
  error?: { message: string }
  result?: unknown
  method?: string
  params?: unknown
  sessionId?: string
}

/** One target of the browser (a page, an embedded view), or the browser itself. */
export class Session {
  readonly #pipe: BrowserPipe
  readonly #id?: string
  readonly #listeners = new Map<string, Set<(params: never) => void>>()
  /** Rejects when the target is gone, so that nobody waits for its events forever. */
  readonly gone: Promise<never>
  #end: (reason: Error) => void = () => {}

  constructor(pipe: BrowserPipe, id?: string) {
    this.#pipe = pipe
    this.#id = id
    this.gone = new Promise((_, reject) => (this.#end = reject))
    // Avoids an unhandled rejection when nobody awaits it.
    this.gone.catch(() => {})
  }

  end(reason: string): void {
    this.#end(new Error(reason))
  }

  send<M extends keyof Commands>(method: M, ...params: Commands[M]['paramsType']): Promise<Commands[M]['returnType']> {
    return this.#pipe.send(method, params[0], this.#id)
  }

  on<E extends keyof Events>(event: E, listener: (params: Events[E][0]) => void): void {
    const listeners = this.#listeners.get(event) ?? new Set()
    this.#listeners.set(event, listeners.add(listener))
  }

  dispatch(event: string, params: unknown): void {
    for (const listener of this.#listeners.get(event) ?? []) listener(params as never)
  }
}

export interface BrowserExit {
  code: number | null
  signal: NodeJS.Signals | null
}

/**
 * Controls a browser over two pipes: messages are JSON, each ended by a NUL. The browser ends when the
 * pipes close, so it never outlives this process.
 */
export class BrowserPipe {
  readonly browser = new Session(this)
  readonly exited: Promise<BrowserExit>
  readonly #child: ChildProcess
  readonly #input: Writable
  readonly #sessions = new Map<string, Session>()
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0
  #closed = false

  constructor(child: ChildProcess) {
    this.#child = child
    this.#input = child.stdio[3] as Writable
    const output = child.stdio[4] as Readable
    this.#input.on('error', () => this.#close())
    output.on('error', () => this.#close())
    output.on('close', () => this.#close())
    this.exited = new Promise(resolve => {
      child.on('error', () => resolve({ code: -1, signal: null }))
      child.on('exit', (code, signal) => resolve({ code, signal }))
    })
    void this.exited.then(() => this.#close())

    let parts: Buffer[] = []
    output.on('data', (block: Buffer) => {
      let from = 0
      for (let end = block.indexOf(0); end !== -1; end = block.indexOf(0, from)) {
        parts.push(block.subarray(from, end))
        this.#receive(JSON.parse(Buffer.concat(parts).toString()) as Message)
        parts = []
        from = end + 1
      }
      if (from < block.length) parts.push(block.subarray(from))
    })
  }

  get pid(): number | undefined {
    return this.#child.pid
  }

  session(id: string): Session {
    const session = this.#sessions.get(id) ?? new Session(this, id)
    this.#sessions.set(id, session)
    return session
  }

  send<R>(method: string, params: unknown, sessionId?: string): Promise<R> {
    if (this.#closed) return Promise.reject(new Error(`${method}: the browser is gone`))
    const id = ++this.#lastId
    this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    return new Promise<R>((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#waiting.delete(id)
        reject(new SilentBrowser(`${method}: the browser did not answer within ${ANSWER_MS / 1000} s`))
      }, ANSWER_MS)
      this.#waiting.set(id, { method, sessionId, resolve, reject, timer })
    })
  }

  /** Asks the browser to close, and kills it if it does not. */
  async close(): Promise<void> {
    this.browser.send('Browser.close').catch(() => {})
    const timer = setTimeout(() => this.#child.kill('SIGKILL'), CLOSE_MS)
    await this.exited
    clearTimeout(timer)
  }

  #receive(message: Message): void {
    if (message.id === undefined) {
      const session = message.sessionId ? this.session(message.sessionId) : this.browser
      session.dispatch(message.method ?? '', message.params)
      if (message.method === 'Target.detachedFromTarget') {
        this.#forget((message.params as Events['Target.detachedFromTarget'][0]).sessionId)
      }
      return
    }
    const waiting = this.#waiting.get(message.id)
    if (!waiting) return
    this.#waiting.delete(message.id)
    clearTimeout(waiting.timer)
    if (message.error) waiting.reject(new Error(`${waiting.method}: ${message.error.message}`))
    else waiting.resolve(message.result as never)
  }

  #close(): void {
    this.#closed = true
    this.#forget()
  }

  /** Rejects the pending requests of a target that is gone, or all requests once the browser is gone. */
  #forget(sessionId?: string): void {
    const reason = `the ${sessionId ? 'page' : 'browser'} is gone`
    const ended = sessionId ? [this.#sessions.get(sessionId)] : [this.browser, ...this.#sessions.values()]
    for (const session of ended) session?.end(reason)
    if (sessionId) this.#sessions.delete(sessionId)
    for (const [id, waiting] of this.#waiting) {
      if (sessionId && waiting.sessionId !== sessionId) continue
      this.#waiting.delete(id)
      clearTimeout(waiting.timer)
      waiting.reject(new Error(`${waiting.method}: ${reason}`))
    }
  }
}

/** Without a UTF-8 locale the browser cannot return the path of a file whose name contains an "ä". */
function withUtf8(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const isUtf8 = /utf-?8/i.test(env.LC_ALL || env.LC_CTYPE || env.LANG || '')
  return process.platform !== 'linux' || isUtf8 ? env : { ...env, LC_ALL: '', LC_CTYPE: 'C.UTF-8' }
}

export function startBrowser(path: string, flags: string[]): BrowserPipe {
  const child = spawn(path, flags, {
    env: withUtf8(process.env),
    // The browser logs much to its standard error that is of no use here.
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  return new BrowserPipe(child)
}

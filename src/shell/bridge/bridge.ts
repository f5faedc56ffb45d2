import { timingSafeEqual } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'

import type { WebSocket, WebSocketServer } from 'ws'

import { errorMessage } from '#shared/error-message.ts'
import { eventChannel } from '#shared/event-emitter.ts'

import type { PageMessage, WindowMessage } from './protocol.ts'

/**
 * Characters of one topic that may be unacknowledged by the page. Enough to keep a terminal busy for several frames,
 * and few enough that the echo of a keystroke never waits behind them for long.
 */
const IN_FLIGHT = 128 * 1024
/**
 * A single busy topic may use as much as three together. On a busy machine each acknowledgement takes so long that a
 * terminal would otherwise pause between them.
 */
const IN_FLIGHT_IN_ALL = 3 * IN_FLIGHT

/** Longer messages are sent alone, since keys wait while the page handles what arrives together. */
const TOGETHER = 32 * 1024

/** The `readyState` of an open socket. */
const OPEN: typeof WebSocket.OPEN = 1

type Handler = (...args: unknown[]) => unknown

/** The messages of one topic, which are sent in order however slow the page is. */
interface Lane {
  inFlight: number
  waiting: { text: string; size: number }[]
  /** Number of characters in `waiting`. */
  backlog: number
  onDrain: (() => void)[]
}

interface Door {
  /** The page's own origin; no other page may open the socket. */
  origin: string
  host: string
  secret: string
}

function isSecret(given: string | undefined, secret: string): boolean {
  const a = Buffer.from(given ?? '')
  const b = Buffer.from(secret)
  return a.length === b.length && timingSafeEqual(a, b)
}

/** The main process's side of the bridge to the page. */
export class Bridge {
  readonly #handlers = new Map<string, Handler>()
  readonly #listeners = new Map<string, Set<(data: unknown) => void>>()
  readonly #lanes = new Map<string, Lane>()
  /** Unacknowledged characters of all topics. */
  #inFlight = 0
  #server: WebSocketServer | undefined
  #socket: WebSocket | undefined
  /** Messages of this turn. They are sent together, because waking up costs the page more than most of them. */
  #unsent = ''
  readonly #onPageGone: (() => void)[] = []
  /** Requests that wait for `open` because their channel has no handler yet. Undefined once open. */
  #held: (() => void)[] | undefined = []

  /** Registers the handler of a channel. Requests for it are answered even before `open`. */
  handle(channel: string, handler: Handler): void {
    this.#handlers.set(channel, handler)
  }

  /**
   * Call this when all handlers are registered. It answers the requests held so far; later ones are answered at once.
   */
  open(): void {
    const held = this.#held ?? []
    this.#held = undefined
    for (const answer of held) answer()
  }

  on(channel: string, listener: (data: unknown) => void): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, listeners.add(listener))
    return () => void listeners.delete(listener)
  }

  /** Sends an event to the page. It is dropped when there is no page. */
  send(eventName: string, data: unknown, topic?: string): void {
    if (this.#socket?.readyState !== OPEN) return
    const channel = eventChannel(eventName, topic)
    const lane = topic || channel
    const message: WindowMessage = ['event', lane, channel, data]
    const text = JSON.stringify(message)
    const state = this.#lane(lane)
    if (state.waiting.length > 0 || !this.#hasRoom(state)) {
      state.waiting.push({ text, size: text.length })
      state.backlog += text.length
      return
    }
    this.#addInFlight(state, text.length)
    this.#post(text)
  }

  /** Characters of a topic that are still queued here because the page is slow. */
  backlog(topic: string): number {
    return this.#lanes.get(topic)?.backlog ?? 0
  }

  /** Calls back once when nothing of the topic is queued any more, or when the page is gone. */
  whenDrained(topic: string, callback: () => void): void {
    const lane = this.#lanes.get(topic)
    if (lane && lane.backlog > 0) lane.onDrain.push(callback)
    else callback()
  }

  onPageGone(callback: () => void): void {
    this.#onPageGone.push(callback)
  }

  /** Accepts a socket only from our own page. */
  accept(request: IncomingMessage, socket: Duplex, head: Buffer, door: Door): void {
    // The client may have disconnected already.
    socket.on('error', () => socket.destroy())
    const { host, origin } = request.headers
    const hostIsOurs = host === door.host || host === `${door.host}:80`
    if (!hostIsOurs || origin !== door.origin || !isSecret(request.headers['sec-websocket-protocol'], door.secret)) {
      socket.end('HTTP/1.1 403 Forbidden\r\nconnection: close\r\n\r\n')
      return
    }
    void this.#upgrade(request, socket, head)
  }

  close(): void {
    this.#socket?.terminate()
    this.#server?.close()
  }

  async #upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    // Loaded only now, so that the browser starts sooner.
    const { WebSocketServer } = await import('ws')
    this.#server ??= new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: 1 << 30 })
    this.#server.handleUpgrade(request, socket, head, opened => this.#attach(opened))
  }

  #attach(socket: WebSocket): void {
    // There is only one page: after a reload, its new socket replaces the old one.
    this.#socket?.terminate()
    this.#forgetPage()
    this.#socket = socket
    socket.on('message', (data: Buffer) => this.#receive(socket, JSON.parse(data.toString()) as PageMessage))
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      if (this.#socket !== socket) return
      this.#socket = undefined
      this.#forgetPage()
    })
  }

  #forgetPage(): void {
    const lanes = [...this.#lanes.values()]
    this.#lanes.clear()
    this.#inFlight = 0
    this.#unsent = ''
    for (const lane of lanes) for (const drained of lane.onDrain) drained()
    for (const callback of this.#onPageGone) callback()
  }

  #post(text: string): void {
    if (this.#unsent.length + text.length > TOGETHER) this.#sendAll()
    if (this.#unsent === '') queueMicrotask(() => this.#sendAll())
    else this.#unsent += '\n'
    this.#unsent += text
  }

  #sendAll(): void {
    if (this.#unsent !== '') this.#socket?.send(this.#unsent)
    this.#unsent = ''
  }

  #hasRoom(lane: Lane): boolean {
    return lane.inFlight < IN_FLIGHT || this.#inFlight < IN_FLIGHT_IN_ALL
  }

  #addInFlight(lane: Lane, size: number): void {
    lane.inFlight += size
    this.#inFlight += size
  }

  #lane(name: string): Lane {
    const lane = this.#lanes.get(name) ?? { inFlight: 0, waiting: [], backlog: 0, onDrain: [] }
    this.#lanes.set(name, lane)
    return lane
  }

  #receive(socket: WebSocket, message: PageMessage): void {
    switch (message[0]) {
      case 'invoke': {
        const [, id, channel, args, missing] = message
        for (const index of missing) args[index] = undefined
        const answer = () => void this.#answer(socket, id, channel, args)
        if (this.#held && !this.#handlers.has(channel)) this.#held.push(answer)
        else answer()
        return
      }
      case 'event':
        for (const listener of this.#listeners.get(message[1]) ?? []) listener(message[2])
        return
      case 'taken':
        // Ignores acknowledgements from an earlier page.
        if (socket === this.#socket) for (const [lane, size] of message[1]) this.#taken(lane, size)
        return
      default:
        message satisfies never
    }
  }

  async #answer(socket: WebSocket, id: number, channel: string, args: unknown[]): Promise<void> {
    let text: string
    try {
      const handler = this.#handlers.get(channel)
      if (!handler) throw new Error(`No handler registered for "${channel}"`)
      const answer = await handler(...args)
      text = JSON.stringify((answer === undefined ? ['answer', id] : ['answer', id, answer]) satisfies WindowMessage)
    } catch (error) {
      text = JSON.stringify(['failure', id, errorMessage(error)] satisfies WindowMessage)
    }
    if (socket === this.#socket) this.#post(text)
  }

  #taken(name: string, size: number): void {
    const lane = this.#lanes.get(name)
    if (!lane) return
    this.#addInFlight(lane, -size)
    while (this.#hasRoom(lane)) {
      const next = lane.waiting.shift()
      if (!next) break
      this.#addInFlight(lane, next.size)
      lane.backlog -= next.size
      this.#post(next.text)
    }
    if (lane.backlog > 0) return
    for (const drained of lane.onDrain.splice(0)) drained()
    if (lane.inFlight === 0) this.#lanes.delete(name)
  }
}

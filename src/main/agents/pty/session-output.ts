import type { EventEmitter } from '#shared/event-emitter.ts'
import { ptyDataChannel, ptyExitChannel, type PtyExitInfo } from '#shared/events.ts'

import type { IPtySession } from './types.ts'

/** The window's event bus, which tells when the window is behind. */
export interface WindowEvents extends Pick<EventEmitter, 'emit' | 'on'> {
  /** How much of a topic still waits on this side because the window has not taken what came before it. */
  backlog(topic: string): number
  /** Calls once when nothing of the topic waits any more, also when there is no window left. */
  whenDrained(topic: string, callback: () => void): void
}

/** One frame: the window draws at most once a frame, so sending more often only costs. */
const FLUSH_INTERVAL_MS = 16
/** The latest output that is kept for views that come later, in UTF-16 units. */
export const RING_BUFFER_CAP = 64 * 1024
/** Other sessions' keystrokes wait while the window takes a message apart, so none is long. */
const MESSAGE_CAP = 32 * 1024
/** With so much output on hand that the window can't take yet, the program has to wait. */
const PAUSE_AT = 4 * RING_BUFFER_CAP
/** A window that stands still for longer, say because the browser froze it, must not stop the agents' work. */
const PATIENCE_MS = 5000

/** The end of a long text. Cheap to add to, however small the pieces. */
class Tail {
  #older = ''
  #newer = ''

  append(text: string): void {
    this.#newer += text
    if (this.#newer.length < RING_BUFFER_CAP) return
    this.#older = this.#newer.slice(-RING_BUFFER_CAP)
    this.#newer = ''
  }

  /** The latest `RING_BUFFER_CAP` units, without the last `omit` of them. */
  text(omit = 0): string {
    const text = (this.#older + this.#newer).slice(-RING_BUFFER_CAP)
    return text.slice(0, Math.max(0, text.length - omit))
  }
}

/**
 * Takes one session's output to the window: complete, in order and once. Nothing is handed over while the window
 * is behind, so that it is known at any time what the window has got.
 */
export class SessionOutput {
  readonly #events: WindowEvents
  readonly #topic: string
  readonly #session: IPtySession
  readonly #replay = new Tail()
  /** Not handed over yet. */
  #pending = ''
  /** More has come than can be kept for a window that stands still: it gets the replay text instead. */
  #overrun = false
  /** Length of the last message, while that still waits for the window. */
  #held = 0
  #flushTimer: NodeJS.Timeout | undefined
  #waitsForWindow = false
  #patience: NodeJS.Timeout | undefined
  #ended = false
  /** The notice of the end, until it is handed over. */
  #exit: PtyExitInfo | undefined
  #silenced = false

  constructor(events: WindowEvents, topic: string, session: IPtySession) {
    this.#events = events
    this.#topic = topic
    this.#session = session
    session.onData(chunk => this.#take(chunk))
  }

  /** The latest output that the window has been sent. All later output will still come to it. */
  snapshot(): string {
    this.#deliver()
    return this.#overrun ? '' : this.#replay.text(this.#held + this.#pending.length)
  }

  /** The program has ended: sends what is left, then the notice of it. */
  end(info: PtyExitInfo): void {
    this.#ended = true
    this.#exit = info
    this.#deliver()
  }

  /** Another program takes over: what this one still prints may not show up between that one's output. */
  silence(): void {
    if (this.#ended) return
    this.#silenced = true
    this.#pending = ''
    this.#release()
  }

  #take(chunk: string): void {
    if (this.#silenced) return
    this.#replay.append(chunk)
    if (this.#overrun) return
    this.#pending += chunk
    // After a quiet frame the text goes out at once: it may be the echo of a key.
    if (!this.#flushTimer) this.#flush()
    if (this.#waitsForWindow && this.#pending.length > PAUSE_AT) this.#hold()
  }

  #flush(): void {
    this.#flushTimer = undefined
    if (this.#pending === '' || this.#waitsForWindow) return
    this.#flushTimer = setTimeout(() => this.#flush(), FLUSH_INTERVAL_MS)
    this.#deliver()
  }

  #deliver(): void {
    while (!this.#silenced && !this.#waitsForWindow) {
      if (this.#events.backlog(this.#topic) > 0) {
        this.#waitsForWindow = true
        this.#events.whenDrained(this.#topic, () => {
          this.#waitsForWindow = false
          this.#deliver()
        })
        return
      }
      this.#held = 0
      if (this.#overrun) this.#pending = this.#replay.text()
      this.#overrun = false
      const text = this.#pending.slice(0, MESSAGE_CAP)
      this.#pending = this.#pending.slice(MESSAGE_CAP)
      if (this.#pending.length < PAUSE_AT) this.#release()
      if (text === '') {
        if (this.#exit) this.#events.emit(ptyExitChannel, this.#exit, this.#topic)
        this.#exit = undefined
        return
      }
      this.#held = text.length
      this.#events.emit(ptyDataChannel, text, this.#topic)
    }
  }

  /** Lets the program wait until the window has caught up, but not for ever. */
  #hold(): void {
    if (this.#patience) return
    this.#session.pause()
    this.#patience = setTimeout(() => {
      this.#overrun = true
      this.#pending = ''
      this.#release()
    }, PATIENCE_MS)
  }

  #release(): void {
    if (!this.#patience) return
    clearTimeout(this.#patience)
    this.#patience = undefined
    this.#session.resume()
  }
}

import { setTimeout as sleep } from 'node:timers/promises'

import { createEventEmitter, eventChannel } from '#shared/event-emitter.ts'
import type { PtyExitInfo } from '#shared/events.ts'

import { log } from '../../core/log/index.ts'
import type { WindowEvents } from './session-output.ts'
import type { IPtySession } from './types.ts'

/**
 * Retries until the check passes, for 20 s or longer, since programs start slowly on a busy machine. Counts tries and
 * not time, because a machine that stalls also stalls the programs.
 */
export async function eventually<T>(check: () => T): Promise<T> {
  for (let tries = 400; ; tries--) {
    try {
      return check()
    } catch (error) {
      if (tries === 0) throw error
    }
    await sleep(50)
  }
}

interface Message {
  channel: string
  topic: string
  data: unknown
}

/** For tests: the event bus to a window that can fall behind, as the real one can. */
export class TestWindow {
  readonly received: Message[] = []
  #behind = false
  #waiting: Message[] = []
  #drained: { topic: string; callback: () => void }[] = []
  readonly #listeners = new Map<string, (data: unknown) => unknown>()
  readonly #onPageGone: (() => void)[] = []

  readonly events: WindowEvents = {
    ...createEventEmitter(
      {
        emit: (name, data, topic = '') => {
          const message = { channel: eventChannel(name, topic), topic, data }
          if (this.#behind) this.#waiting.push(message)
          else this.received.push(message)
        },
        on: (channel, callback) => {
          this.#listeners.set(channel, callback)
          return () => this.#listeners.delete(channel)
        },
      },
      log.error,
    ),
    backlog: topic => this.#waiting.filter(message => message.topic === topic).length,
    whenDrained: (topic, callback) => {
      if (this.events.backlog(topic) > 0) this.#drained.push({ topic, callback })
      else callback()
    },
    onPageGone: callback => void this.#onPageGone.push(callback),
  }

  /** From now on takes one more message, and then none until `catchUp`. */
  fallBehind(): void {
    this.#behind = true
  }

  /** Receives all waiting messages. */
  catchUp(): void {
    this.#behind = false
    this.received.push(...this.#waiting.splice(0))
    for (const { callback } of this.#drained.splice(0)) callback()
  }

  reload(): void {
    this.catchUp()
    for (const callback of this.#onPageGone) callback()
  }

  send(channel: string, data: unknown): void {
    this.#listeners.get(channel)?.(data)
  }

  /** The data of all messages of a channel. */
  on(channel: string): unknown[] {
    return this.received.filter(message => message.channel === channel).map(message => message.data)
  }
}

/** For tests: a program that prints and ends when the test says so. */
export class TestProgram implements IPtySession {
  readonly id: string
  readonly print: (data: string) => void = data => this.#onData.forEach(handler => handler(data))
  readonly end: (info?: PtyExitInfo) => void = (info = { exitCode: 0 }) =>
    this.#onExit.forEach(handler => handler(info))
  readonly #onData: ((data: string) => void)[] = []
  readonly #onExit: ((info: PtyExitInfo) => void)[] = []
  readonly typed: string[] = []
  size = { cols: 80, rows: 24 }
  paused = false

  constructor(id: string) {
    this.id = id
  }

  write(data: string): void {
    this.typed.push(data)
  }

  resize(cols: number, rows: number): void {
    this.size = { cols, rows }
  }

  kill(): void {}

  pause(): void {
    this.paused = true
  }

  resume(): void {
    this.paused = false
  }

  onData(handler: (data: string) => void): void {
    this.#onData.push(handler)
  }

  onExit(handler: (info: PtyExitInfo) => void): void {
    this.#onExit.push(handler)
  }
}

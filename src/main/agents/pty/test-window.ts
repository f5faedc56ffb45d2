import { createEventEmitter, eventChannel } from '../../../shared/event-emitter.ts'
import type { WindowEvents } from './session-output.ts'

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

  readonly events: WindowEvents = {
    ...createEventEmitter({
      emit: (name, data, topic = '') => {
        const message = { channel: eventChannel(name, topic), topic, data }
        if (this.#behind) this.#waiting.push(message)
        else this.received.push(message)
      },
      on: (channel, callback) => {
        this.#listeners.set(channel, callback)
        return () => this.#listeners.delete(channel)
      },
    }),
    backlog: topic => this.#waiting.filter(message => message.topic === topic).length,
    whenDrained: (topic, callback) => {
      if (this.events.backlog(topic) > 0) this.#drained.push({ topic, callback })
      else callback()
    },
  }

  /** From now on takes one more message, and then none until `catchUp`. */
  fallBehind(): void {
    this.#behind = true
  }

  /** Takes all that waits. */
  catchUp(): void {
    this.#behind = false
    this.received.push(...this.#waiting.splice(0))
    for (const { callback } of this.#drained.splice(0)) callback()
  }

  send(channel: string, data: unknown): void {
    this.#listeners.get(channel)?.(data)
  }

  /** The data of all messages of a channel. */
  on(channel: string): unknown[] {
    return this.received.filter(message => message.channel === channel).map(message => message.data)
  }
}

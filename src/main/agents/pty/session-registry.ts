import { ptyInputChannel } from '#shared/events.ts'

import { SessionOutput, type WindowEvents } from './session-output.ts'
import type { IPtySession } from './types.ts'

interface RegisterOptions {
  /** Keeps the last output after the program's end for views that come later. */
  preserveBufferOnExit?: boolean
}

interface Entry {
  /** An unregistered program may still run, and what it prints still reaches the window. */
  state: 'live' | 'unregistered' | 'finished'
  session: IPtySession
  output: SessionOutput
  stopInput: () => void
}

/** All sessions that the window can see. Whoever started a session decides on what follows its end. */
export class PtySessionRegistry {
  readonly #events: WindowEvents
  readonly #entries = new Map<string, Entry>()

  constructor(events: WindowEvents) {
    this.#events = events
  }

  register(sessionId: string, session: IPtySession, { preserveBufferOnExit = false }: RegisterOptions = {}): void {
    const previous = this.#entries.get(sessionId)
    previous?.stopInput()
    previous?.output.silence()

    const entry: Entry = {
      state: 'live',
      session,
      output: new SessionOutput(this.#events, sessionId, session),
      stopInput: this.#events.on(ptyInputChannel, data => session.write(data), sessionId),
    }
    this.#entries.set(sessionId, entry)

    session.onExit(info => {
      entry.output.end(info)
      entry.stopInput()
      // Another program may run under the id by now.
      if (this.#entries.get(sessionId) !== entry) return
      if (entry.state === 'live' && preserveBufferOnExit) entry.state = 'finished'
      else this.#entries.delete(sessionId)
    })
  }

  unregister(sessionId: string): void {
    const entry = this.#entries.get(sessionId)
    entry?.stopInput()
    if (entry?.state === 'finished') this.#entries.delete(sessionId)
    else if (entry) entry.state = 'unregistered'
  }

  get(sessionId: string): IPtySession | undefined {
    const entry = this.#entries.get(sessionId)
    return entry?.state === 'live' ? entry.session : undefined
  }

  /** The latest output. What comes after it follows as `pty:data`. */
  subscribe(sessionId: string): string {
    const entry = this.#entries.get(sessionId)
    return entry && entry.state !== 'unregistered' ? entry.output.snapshot() : ''
  }

  /** Output is sent and kept whether or not anybody looks at it, so there is nothing to undo. */
  unsubscribe(_sessionId: string): void {}
}

import { makeObservable, observable, onBecomeObserved, onBecomeUnobserved, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { addTyped } from '../../core/early-keys/index.ts'
import { defaultFontFamily, FONT_SIZE } from './emulators.ts'
import type { FrontendPty } from './frontend-pty.ts'

export type PtySessionStatus = 'disconnected' | 'connecting' | 'ready'

/**
 * Loads the emulator with the first terminal, because it is large, and its font, which it needs to measure its cells.
 */
async function loadEmulator(): Promise<typeof FrontendPty> {
  const font = `${FONT_SIZE}px ${defaultFontFamily()}`
  const [module] = await Promise.all([import('./frontend-pty.ts'), document.fonts.load(font).catch(() => {})])
  return module.FrontendPty
}

/** A pseudo-terminal session in the window. It connects when its status is first observed. */
export class PtySession {
  readonly sessionId: string
  status: PtySessionStatus = 'disconnected'
  /** Why the last attempt to connect failed. */
  error: string | undefined = undefined
  /** Not null when the status is "ready". */
  pty: FrontendPty | null = null
  readonly #startAgent: (() => Promise<unknown>) | undefined
  #attempt: Promise<void> | null = null
  #isObserved = false
  #earlyText = ''

  /** For the session of an agent, `startAgent` makes sure that it is running. It may be called several times. */
  constructor(sessionId: string, startAgent?: () => Promise<unknown>) {
    this.sessionId = sessionId
    this.#startAgent = startAgent
    makeObservable(this, { status: observable, error: observable })
    onBecomeUnobserved(this, 'status', () => {
      this.#isObserved = false
    })
    onBecomeObserved(this, 'status', () => {
      this.#isObserved = true
      // This can run while a component renders, when no state may change.
      if (this.status === 'disconnected') queueMicrotask(() => void this.connect().catch(() => {}))
    })
  }

  /** Returns the running attempt if there is one. */
  connect(): Promise<void> {
    if (this.#attempt) return this.#attempt
    if (this.pty) return Promise.resolve()
    const attempt = this.#connect(() => this.#attempt === attempt)
    this.#attempt = attempt
    return attempt
  }

  /** Keeps what the person types for the program before it is there. Whoever shows the program then takes it. */
  keepText(typed: string): void {
    this.#earlyText = addTyped(this.#earlyText, typed)
  }

  takeText(): string {
    const text = this.#earlyText
    this.#earlyText = ''
    return text
  }

  /** Does not stop the program. The session can connect again. */
  dispose(): void {
    this.#attempt = null
    const { pty } = this
    this.pty = null
    pty?.dispose()
    this.#set('disconnected')
  }

  /** Call this after the program was put to rest. It starts again at the next look, which may have begun already. */
  rest(): void {
    this.dispose()
    if (this.#isObserved) this.connect().catch(() => {})
  }

  /** Stops as soon as `isWanted` returns false. */
  async #connect(isWanted: () => boolean): Promise<void> {
    this.#set('connecting')
    // `isWanted` compares with `#attempt`, which is only set after this function has returned.
    await Promise.resolve()
    try {
      await this.#startAgent?.()
      const Emulator = await loadEmulator()
      if (!isWanted()) return
      const pty = new Emulator(this.sessionId, this.#startAgent !== undefined)
      pty.onDisposed = () => {
        if (this.pty === pty) this.dispose()
      }
      this.pty = pty
      await pty.connect()
      if (isWanted()) this.#set('ready')
    } catch (error) {
      if (!isWanted()) return
      this.dispose()
      this.#set('disconnected', errorMessage(error))
      throw error
    } finally {
      if (isWanted()) this.#attempt = null
    }
  }

  #set(status: PtySessionStatus, error?: string): void {
    runInAction(() => {
      this.status = status
      this.error = error
    })
  }
}

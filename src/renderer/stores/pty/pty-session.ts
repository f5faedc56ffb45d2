import { makeObservable, observable, onBecomeObserved, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { defaultFontFamily, FONT_SIZE } from './emulators.ts'
import type { FrontendPty } from './frontend-pty.ts'

export type PtySessionStatus = 'disconnected' | 'connecting' | 'ready'

/** The emulator is large, so it comes with the first terminal, and its font, by which it measures its cells. */
async function loadEmulator(): Promise<typeof FrontendPty> {
  const font = `${FONT_SIZE}px ${defaultFontFamily()}`
  const [module] = await Promise.all([import('./frontend-pty.ts'), document.fonts.load(font).catch(() => {})])
  return module.FrontendPty
}

/** A session as the window knows it. It connects by itself as soon as a screen reads its status. */
export class PtySession {
  readonly sessionId: string
  status: PtySessionStatus = 'disconnected'
  /** Why the last attempt to connect failed. */
  error: string | undefined = undefined
  /** Set when the status is "ready". */
  pty: FrontendPty | null = null
  readonly #beforeConnect: (() => Promise<unknown>) | undefined
  #attempt: Promise<void> | null = null

  /** `beforeConnect` sees to it that there is a program to connect to. It may run several times. */
  constructor(sessionId: string, beforeConnect?: () => Promise<unknown>) {
    this.sessionId = sessionId
    this.#beforeConnect = beforeConnect
    makeObservable(this, { status: observable, error: observable })
    onBecomeObserved(this, 'status', () => {
      // A component is just being rendered, during which no state may change.
      if (this.status === 'disconnected') queueMicrotask(() => void this.connect().catch(() => {}))
    })
  }

  /** Joins an attempt that is under way. */
  connect(): Promise<void> {
    if (this.#attempt) return this.#attempt
    if (this.pty) return Promise.resolve()
    const attempt = this.#connect(() => this.#attempt === attempt)
    this.#attempt = attempt
    return attempt
  }

  /** The program goes on, and the session can connect again. */
  dispose(): void {
    this.#attempt = null
    const { pty } = this
    this.pty = null
    pty?.dispose()
    this.#set('disconnected')
  }

  /** Does nothing more once it is no longer wanted. */
  async #connect(isWanted: () => boolean): Promise<void> {
    this.#set('connecting')
    // `isWanted` knows this attempt only from the next turn on.
    await Promise.resolve()
    try {
      await this.#beforeConnect?.()
      const Emulator = await loadEmulator()
      if (!isWanted()) return
      const pty = new Emulator(this.sessionId)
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

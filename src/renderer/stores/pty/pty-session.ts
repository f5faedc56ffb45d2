import { makeObservable, observable, onBecomeObserved, runInAction } from 'mobx'

import type { FrontendPty } from './frontend-pty.ts'

export type PtySessionStatus = 'disconnected' | 'connecting' | 'ready'

/** A session as the window knows it. It connects by itself as soon as a screen reads its status. */
export class PtySession {
  readonly sessionId: string
  status: PtySessionStatus = 'disconnected'
  /** Set once the status is "ready". */
  pty: FrontendPty | null = null
  readonly #beforeConnect: (() => Promise<unknown>) | undefined
  #attempt: Promise<void> | null = null

  /** `beforeConnect` sees to it that there is a program to connect to. It may run several times. */
  constructor(sessionId: string, beforeConnect?: () => Promise<unknown>) {
    this.sessionId = sessionId
    this.#beforeConnect = beforeConnect
    makeObservable(this, { status: observable })
    onBecomeObserved(this, 'status', () => {
      if (this.status === 'disconnected') queueMicrotask(() => void this.connect().catch(() => {}))
    })
  }

  connect(): Promise<void> {
    if (this.pty) return Promise.resolve()
    this.#attempt ??= this.#connect().finally(() => {
      this.#attempt = null
    })
    return this.#attempt
  }

  dispose(): void {
    this.pty?.dispose()
    this.pty = null
    this.#attempt = null
    this.#setStatus('disconnected')
  }

  async #connect(): Promise<void> {
    this.#setStatus('connecting')
    await this.#beforeConnect?.()
    const { FrontendPty } = await import('./frontend-pty.ts')
    this.pty = new FrontendPty(this.sessionId)
    await this.pty.connect()
    this.#setStatus('ready')
  }

  #setStatus(status: PtySessionStatus): void {
    runInAction(() => {
      this.status = status
    })
  }
}

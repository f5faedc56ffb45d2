import { makeAutoObservable, observableRef, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { Resource } from '../../core/resource/index.ts'

const STALE_AFTER_MS = 30_000

/** How an attempt to sign in is going, or how it ended. */
type SignInAttempt =
  | { phase: 'signing-in'; isAccepted?: true }
  | { phase: 'signed-in' }
  | { phase: 'failed'; message: string }

/** A service that the person can sign in to: who is signed in, and how the latest attempt to sign in is going. */
export class SignInStore<Session> {
  /** Who is signed in, according to the main process. */
  readonly session: Resource<Session>
  /** Null before the first attempt, and after the person has left it. */
  attempt: SignInAttempt | null = null

  constructor(readSession: () => Promise<Session>) {
    this.session = new Resource(readSession, [
      { kind: 'demand' },
      {
        // The person may have signed in or out in another window.
        kind: 'event',
        subscribe: handler => {
          const listen = () => handler()
          addEventListener('focus', listen)
          return () => removeEventListener('focus', listen)
        },
        onEvent: (_, { reload }) => {
          if (Date.now() - this.session.lastUpdatedAt > STALE_AFTER_MS) reload()
        },
      },
    ])
    makeAutoObservable(this, { session: false, attempt: observableRef })
  }

  /** Requests the session now. Rejects if it can't be read. */
  async checkSession(): Promise<Session> {
    // A request that is already running may have been too early.
    if (this.session.loading) await this.session.load()
    await this.session.load()
    const { data, error } = this.session
    if (data === null || error !== undefined) throw new Error(error)
    return data
  }

  /** `send` resolves at the end of the sign-in. Returns whether it succeeded, even if the person has left it. */
  async signIn(send: () => Promise<{ success: boolean; error?: string }>): Promise<boolean> {
    const attempt: SignInAttempt & { phase: 'signing-in' } = { phase: 'signing-in' }
    const show = (next: SignInAttempt) => runInAction(() => (this.attempt = next))
    show(attempt)
    let end: SignInAttempt
    try {
      const { success, error } = await send()
      if (!success) throw new Error(error)
      attempt.isAccepted = true
      await this.checkSession()
      end = { phase: 'signed-in' }
    } catch (error) {
      end = { phase: 'failed', message: errorMessage(error) }
    }
    if (this.attempt === attempt) show(end)
    return end.phase === 'signed-in'
  }

  /** Forgets the attempt. Returns whether it can still be cancelled. */
  leave(): boolean {
    const isUnderWay = this.attempt?.phase === 'signing-in' && !this.attempt.isAccepted
    this.attempt = null
    return isUnderWay
  }
}

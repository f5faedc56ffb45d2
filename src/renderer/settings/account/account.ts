import { reaction } from 'mobx'

import type { AccountSession } from '#shared/account.ts'
import { accountSessionExpiredChannel, accountSessionRefreshedChannel } from '#shared/events.ts'
import { PRODUCT_NAME } from '#shared/product.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { SignInStore } from '../../stores/sign-in/index.ts'
import { seenOnboarding } from './seen-onboarding.ts'

/** The person's account. */
class Account {
  readonly signIn = new SignInStore<AccountSession>(() => rpc.account.getSession())
  /** Closes what says that the session has ended. */
  #closeToast = () => {}

  /** Call this once, when the window starts. */
  start(): void {
    const { session } = this.signIn
    events.on(accountSessionRefreshedChannel, () => session.invalidate())
    events.on(accountSessionExpiredChannel, () => session.invalidate())
    // Not only when the event arrives, since the service can end a session before the window listens.
    reaction(
      () => session.data?.isSignedIn,
      (isSignedIn, wasSignedIn) => {
        this.#closeToast()
        if (!wasSignedIn || isSignedIn !== false) return
        this.#closeToast = toast({
          title: 'Session expired',
          description: `Sign in again to reconnect your ${PRODUCT_NAME} account.`,
          variant: 'destructive',
          action: { label: 'Sign In', onClick: () => void this.loginAndTell() },
          // It can happen in the night, and no automation runs until the person has signed in again.
          isLasting: true,
        })
      },
    )
    session.start()
  }

  /** Resolves when the person has finished in the browser. A later call cancels an earlier one, which returns false. */
  async login(provider?: 'github' | 'google'): Promise<boolean> {
    const succeeded = await this.signIn.signIn(() => rpc.account.signIn(provider))
    // Lists such as the automations belong to the account.
    void queryClient.invalidateQueries()
    return succeeded
  }

  /** Like `login`, and shows how it has ended. */
  async loginAndTell(): Promise<void> {
    const succeeded = await this.login()
    const { attempt, session } = this.signIn
    if (succeeded) {
      const description = session.data?.user ? `Connected as @${session.data.user.username}` : 'Signed in'
      toast({ title: `Signed in to ${PRODUCT_NAME}`, description })
    } else if (attempt?.phase === 'failed') {
      toast({ title: 'Sign in failed', description: attempt.message || 'Sign in failed', variant: 'destructive' })
    }
  }

  /** Starts the window anew, since most of it belongs to the person who was signed in. */
  async logout(): Promise<void> {
    const userId = this.signIn.session.data?.user?.userId
    try {
      const result = await rpc.account.signOut()
      if (!result.success) throw new Error(result.error)
    } catch (error) {
      toastFailure('Sign out failed', error)
      this.signIn.session.invalidate()
      return
    }
    if (userId) seenOnboarding.forget(userId)
    location.reload()
  }
}

export const account = new Account()

import { makeAutoObservable, observableRef, reaction, runInAction } from 'mobx'

import type { AccountSession } from '#shared/account.ts'

import { rpc } from '../../core/rpc/index.ts'
import { account, seenOnboarding } from '../../settings/account/index.ts'
import { findOlderData } from './older-data.ts'
import { STEPS, type StepId } from './steps.ts'

/**
 * What the window shows first. Only somebody who is signed in and has finished the first start gets to the workspace.
 */
export class FirstScreen {
  /** "welcome" is the workspace with a greeting over it. */
  view: 'onboarding' | 'workspace' | 'welcome' = 'onboarding'
  /** Decided once, so that no step is added, removed or moved while the person is busy with them. */
  steps: readonly StepId[] = []

  constructor() {
    makeAutoObservable(this, { steps: observableRef }, { autoBind: true })
  }

  /**
   * Call this once, when the session has been read. Resolves when `view` and `steps` are known, with a function that
   * stops following the session.
   */
  async start(): Promise<() => void> {
    const { session } = account.signIn
    this.#follow(session.data)
    const stop = reaction(() => session.data, this.#follow)
    if (this.view !== 'onboarding') return stop
    const hasOlderData = await findOlderData()
    const left = { 'sign-in': session.data?.isSignedIn, import: !hasOlderData } as Partial<Record<StepId, boolean>>
    runInAction(() => (this.steps = STEPS.filter(step => !left[step])))
    return stop
  }

  /** The account may tell only after the sign-in that it has finished its first start, maybe on another computer. */
  readonly #follow = (session: AccountSession | null): void => {
    const userId = session?.user?.userId
    if (this.view !== 'onboarding' || !userId) return
    if (!seenOnboarding.has(userId) && !session.onboardingCompleted) return
    seenOnboarding.add(userId)
    this.view = 'workspace'
  }

  /** After the last step. */
  finish(): void {
    const userId = account.signIn.session.data?.user?.userId
    // Noted here first, so that a reload finds it even if the service can't be reached.
    if (userId) seenOnboarding.add(userId)
    void rpc.account.completeOnboarding()
    this.view = 'welcome'
  }

  /** Ends the greeting. */
  openWorkspace(): void {
    if (this.view === 'welcome') this.view = 'workspace'
  }
}

export const firstScreen = new FirstScreen()

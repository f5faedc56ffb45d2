import { compareStructural, reaction } from 'mobx'

import { rpc } from '../rpc/index.ts'
import { viewStateCache } from './view-state-cache.ts'

/** However fast a view changes, it is written once in this time. */
const SAVE_DELAY_MS = 1000

/** What was saved never shares an object with a living store, which would change it unseen. */
const copy = (snapshot: unknown): unknown => JSON.parse(JSON.stringify(snapshot))

/** Keeps what the window wants to find again at its next start. */
export class SnapshotRegistry {
  readonly #disposers = new Map<string, () => void>()

  /**
   * Saves what `getSnapshot` gives whenever it changes, from now on: the present state counts as saved, so a
   * store restores itself first. A later registration of the same key takes the place of this one. Gives the end.
   */
  register(key: string, getSnapshot: () => object): () => void {
    this.#disposers.get(key)?.()
    viewStateCache.set(key, copy(getSnapshot()))
    const stop = reaction(
      () => copy(getSnapshot()),
      snapshot => {
        viewStateCache.set(key, snapshot)
        rpc.viewState.save(key, snapshot).catch(() => {})
      },
      { delay: SAVE_DELAY_MS, equals: compareStructural },
    )
    this.#disposers.set(key, stop)
    return () => {
      stop()
      // A later registration is none of this one's business.
      if (this.#disposers.get(key) !== stop) return
      this.#disposers.delete(key)
      viewStateCache.delete(key)
    }
  }

  /** Has the next start begin afresh: forgets what was saved, and saves nothing more. */
  async reset(): Promise<void> {
    for (const stop of this.#disposers.values()) stop()
    this.#disposers.clear()
    await rpc.viewState.reset()
  }
}

export const snapshotRegistry = new SnapshotRegistry()

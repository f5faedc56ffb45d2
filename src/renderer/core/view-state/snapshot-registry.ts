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
  readonly #saves = new Map<string, () => void>()

  /**
   * Saves what `getSnapshot` returns whenever it changes, from now on: the present state counts as saved, so a
   * store restores itself first. A later registration of the same key takes the place of this one. Returns a function
   * that ends it.
   */
  register(key: string, getSnapshot: () => object): () => void {
    this.#disposers.get(key)?.()
    const current = () => copy(getSnapshot())
    let saved = current()
    viewStateCache.set(key, saved)
    const save = (snapshot: unknown) => {
      if (compareStructural(snapshot, saved)) return
      saved = snapshot
      viewStateCache.set(key, snapshot)
      rpc.viewState.save(key, snapshot).catch(() => {})
    }
    const stop = reaction(current, save, { delay: SAVE_DELAY_MS, equals: compareStructural })
    this.#disposers.set(key, stop)
    this.#saves.set(key, () => save(current()))
    return () => {
      stop()
      // A later registration is none of this one's business.
      if (this.#disposers.get(key) !== stop) return
      this.#disposers.delete(key)
      this.#saves.delete(key)
      viewStateCache.delete(key)
    }
  }

  /** At once, also what has changed in the last moment. */
  saveAll(): void {
    for (const save of this.#saves.values()) save()
  }

  /** Has the next start begin afresh: forgets what was saved, and saves nothing more. */
  async reset(): Promise<void> {
    for (const stop of this.#disposers.values()) stop()
    this.#disposers.clear()
    this.#saves.clear()
    await rpc.viewState.reset()
  }
}

export const snapshotRegistry = new SnapshotRegistry()

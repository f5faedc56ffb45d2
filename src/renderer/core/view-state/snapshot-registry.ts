import { compareStructural, reaction } from 'mobx'

import { rpc } from '../rpc/index.ts'
import { viewStateCache } from './view-state-cache.ts'

/** A changing view is saved at most once in this time. */
const SAVE_DELAY_MS = 1000

/** A copy, because a store could otherwise change the saved object unnoticed. */
const copy = (snapshot: unknown): unknown => JSON.parse(JSON.stringify(snapshot))

/** Saves the state that the window restores at its next start. */
export class SnapshotRegistry {
  readonly #disposers = new Map<string, () => void>()
  readonly #saves = new Map<string, () => void>()

  /**
   * Saves the result of `getSnapshot` whenever it changes. The current state counts as saved, so a store must be
   * restored before this call. A later registration with the same key replaces this one. Returns a function that stops
   * it.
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
      // A later registration has replaced this one and must stay.
      if (this.#disposers.get(key) !== stop) return
      this.#disposers.delete(key)
      this.#saves.delete(key)
      viewStateCache.delete(key)
    }
  }

  /** Saves all pending changes at once. */
  saveAll(): void {
    for (const save of this.#saves.values()) save()
  }

  /** Deletes the saved state and stops saving, so that the next start begins without it. */
  async reset(): Promise<void> {
    for (const stop of this.#disposers.values()) stop()
    this.#disposers.clear()
    this.#saves.clear()
    await rpc.viewState.reset()
  }
}

export const snapshotRegistry = new SnapshotRegistry()

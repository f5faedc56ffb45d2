import { compareStructural, reaction } from 'mobx'

import { LatestRequests, rpc } from '../rpc/index.ts'
import { viewStateCache } from './view-state-cache.ts'

/** A changing view is saved at most once in this time. */
const SAVE_DELAY_MS = 1000
/** Shorter for what a person types, because a crash loses what was not saved yet. */
const TYPED_DELAY_MS = 300
const TYPED = 'typed:'

/** A copy, because a store could otherwise change the saved object unnoticed. */
const copy = (snapshot: unknown): unknown => JSON.parse(JSON.stringify(snapshot))

/** Saves the state that the window restores at its next start. */
export class SnapshotRegistry {
  readonly #disposers = new Map<string, () => void>()
  readonly #saves = new Map<string, () => void>()
  readonly #requests = new LatestRequests()

  /**
   * Saves the result of `getSnapshot` whenever it changes. The current state counts as saved, so a store must be
   * restored before this call. A later registration with the same key replaces this one. Returns a function that stops
   * it.
   *
   * Keys that begin with `typed:` are for what a person typed and has not used yet. It survives a `reset`.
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
      this.#requests.send(key, () => rpc.viewState.save(key, snapshot))
    }
    const delay = key.startsWith(TYPED) ? TYPED_DELAY_MS : SAVE_DELAY_MS
    const stop = reaction(current, save, { delay, equals: compareStructural })
    this.#disposers.set(key, stop)
    this.#saves.set(key, () => save(current()))
    return () => {
      if (key.startsWith(TYPED)) save(current())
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

  /** Deletes the saved views and stops saving, so that the next start begins without them. */
  async reset(): Promise<void> {
    for (const [key, save] of this.#saves) if (key.startsWith(TYPED)) save()
    for (const stop of this.#disposers.values()) stop()
    this.#disposers.clear()
    this.#saves.clear()
    await rpc.viewState.reset()
  }
}

export const snapshotRegistry = new SnapshotRegistry()

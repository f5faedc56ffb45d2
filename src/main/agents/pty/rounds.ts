const ROUND_MS = 5000

/** Calls back every few seconds, for everybody who waits at the same moment. */
export class Rounds {
  readonly #waiting = new Set<() => void>()

  /** Calls back once, in the next round. A callback that waits already is not added again. */
  wait(callback: () => void): void {
    if (this.#waiting.size === 0) {
      setTimeout(() => {
        const callbacks = [...this.#waiting]
        this.#waiting.clear()
        for (const call of callbacks) call()
      }, ROUND_MS)
    }
    this.#waiting.add(callback)
  }
}

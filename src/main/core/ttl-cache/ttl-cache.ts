/** Caches one value for some time. Concurrent callers share one fetch. */
export class TTLCache<T> {
  readonly #ttlMs: number
  #entry: { value: T; expires: number } | undefined
  #inFlight: Promise<T> | undefined
  /** Increased by `invalidate`, so that the result of an older fetch is not cached. */
  #generation = 0

  constructor(ttlMs: number) {
    this.#ttlMs = ttlMs
  }

  /**
   * `fetch` gets a function that tells whether its result is still current. Errors are thrown to all waiting callers,
   * and not cached.
   */
  get(fetch: (isCurrent: () => boolean) => Promise<T>): Promise<T> {
    if (this.#entry && performance.now() < this.#entry.expires) return Promise.resolve(this.#entry.value)
    if (this.#inFlight) return this.#inFlight
    const generation = this.#generation
    const isCurrent = () => generation === this.#generation
    const fetched = fetch(isCurrent)
      .then(value => {
        if (isCurrent()) this.#entry = { value, expires: performance.now() + this.#ttlMs }
        return value
      })
      .finally(() => {
        if (isCurrent()) this.#inFlight = undefined
      })
    this.#inFlight = fetched
    return fetched
  }

  /** Later calls of `get` fetch a new value. */
  invalidate(): void {
    this.#generation++
    this.#entry = undefined
    this.#inFlight = undefined
  }
}

/** Keeps one value for a while. All who ask while it is fetched share that fetch. */
export class TTLCache<T> {
  readonly #ttlMs: number
  #entry: { value: T; expires: number } | undefined
  #inFlight: Promise<T> | undefined
  /** Raised by each `invalidate`: what an older fetch brings is outdated. */
  #generation = 0

  constructor(ttlMs: number) {
    this.#ttlMs = ttlMs
  }

  /** `fetch` can ask whether its answer still counts. A failure reaches all who wait, and is not kept. */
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

  /** Whoever asks from now on gets a new value. */
  invalidate(): void {
    this.#generation++
    this.#entry = undefined
    this.#inFlight = undefined
  }
}

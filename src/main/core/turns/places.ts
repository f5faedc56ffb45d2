/** Runs at most `count` works at the same time, and the others after them in order. */
export class Places {
  /** Below 0 while hurried works run in addition. */
  #free: number
  /** Functions that start the works, by their ids. */
  readonly #waiting = new Map<string, () => void>()

  constructor(count: number) {
    this.#free = count
  }

  /** No two works with the same id may wait at the same time. */
  async run<T>(id: string, work: () => Promise<T>): Promise<T> {
    if (this.#free > 0) this.#free--
    else await new Promise<void>(start => this.#waiting.set(id, start))
    try {
      return await work()
    } finally {
      this.#free++
      const [next] = this.#waiting.keys()
      if (this.#free > 0 && next !== undefined) this.hurry(next)
    }
  }

  /** Starts the work at once if it still waits, even if there is no free place. */
  hurry(id: string): void {
    const start = this.#waiting.get(id)
    if (!start) return
    this.#waiting.delete(id)
    this.#free--
    start()
  }
}

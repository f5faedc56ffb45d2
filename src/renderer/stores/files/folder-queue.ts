/** Enough that one slow folder does not delay the rest, and few enough to leave room for other requests. */
const READS_AT_ONCE = 8

interface Reading {
  done: Promise<void>
  settle: () => void
}

/** Reads folders, a few at a time. Urgent folders come first. */
export class FolderQueue {
  readonly #read: (folder: string) => Promise<void>
  readonly #waiting = new Map<string, Reading>()
  readonly #running = new Map<string, Reading>()
  readonly #urgent = new Set<string>()

  /** `read` must never reject. */
  constructor(read: (folder: string) => Promise<void>) {
    this.#read = read
  }

  get folders(): ReadonlySet<string> {
    return new Set([...this.#running.keys(), ...this.#waiting.keys()])
  }

  isRunning(folder: string): boolean {
    return this.#running.has(folder)
  }

  /** A folder that is already waiting is read only once. One that is being read right now is read again afterwards. */
  add(folder: string): Promise<void> {
    let reading = this.#waiting.get(folder)
    if (!reading) {
      let settle = () => {}
      const done = new Promise<void>(resolve => (settle = resolve))
      reading = { done, settle }
      this.#waiting.set(folder, reading)
      this.#beginMore()
    }
    return reading.done
  }

  /** Reads a folder before all others, unless it is already being read. */
  hurry(folder: string): Promise<void> {
    return this.#running.get(folder)?.done ?? this.hurryAgain(folder)
  }

  /** Like `hurry`, but a read that is already running does not count, since it may have missed the latest change. */
  hurryAgain(folder: string): Promise<void> {
    this.#urgent.add(folder)
    return this.add(folder)
  }

  clear(): void {
    for (const { settle } of this.#waiting.values()) settle()
    this.#waiting.clear()
    this.#urgent.clear()
  }

  #beginMore(): void {
    while (this.#running.size < READS_AT_ONCE) {
      const folder = this.#firstOf(this.#urgent) ?? this.#firstOf(this.#waiting.keys())
      if (folder === undefined) return
      void this.#begin(folder)
    }
  }

  #firstOf(folders: Iterable<string>): string | undefined {
    for (const folder of folders) if (!this.#running.has(folder)) return folder
    return undefined
  }

  async #begin(folder: string): Promise<void> {
    const reading = this.#waiting.get(folder)!
    this.#waiting.delete(folder)
    this.#urgent.delete(folder)
    this.#running.set(folder, reading)
    await this.#read(folder)
    this.#running.delete(folder)
    reading.settle()
    this.#beginMore()
  }
}

/** Enough to wait for no single one, few enough to leave room for the person's own requests. */
const READS_AT_ONCE = 8

interface Reading {
  done: Promise<void>
  settle: () => void
}

/** Has folders read, a few at a time. Those that somebody waits for come first. */
export class FolderQueue {
  readonly #read: (folder: string) => Promise<void>
  readonly #waiting = new Map<string, Reading>()
  readonly #running = new Map<string, Reading>()
  readonly #urgent = new Set<string>()

  /** `read` must not fail. */
  constructor(read: (folder: string) => Promise<void>) {
    this.#read = read
  }

  get folders(): ReadonlySet<string> {
    return new Set([...this.#running.keys(), ...this.#waiting.keys()])
  }

  isRunning(folder: string): boolean {
    return this.#running.has(folder)
  }

  /** A folder that waits already is read once. One that is being read just now is read once more. */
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

  /** Reads a folder before all others, unless it is being read. */
  hurry(folder: string): Promise<void> {
    const running = this.#running.get(folder)
    if (running) return running.done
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

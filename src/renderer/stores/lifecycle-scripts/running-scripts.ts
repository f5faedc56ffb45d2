import { Resource } from '../../core/resource/index.ts'

const POLL_INTERVAL_MS = 3000

/**
 * The ids of a workspace's running scripts. An exit event only arrives when the script's shell ends too, so the list is
 * polled while it is observed.
 */
export class RunningScripts {
  readonly #ids: Resource<string[]>
  /** Scripts that are starting and not yet known to the main process. */
  readonly #begun = new Set<string>()

  constructor(read: () => Promise<string[]>) {
    this.#ids = new Resource(
      async () => [...(await read()), ...this.#begun],
      [{ kind: 'poll', intervalMs: POLL_INTERVAL_MS, demandGated: true, pauseWhenHidden: true }],
    )
  }

  /** Learns what has begun or ended while nobody observed the list. */
  load(): Promise<void> {
    return this.#ids.load()
  }

  /** Call this when a script may have ended. */
  check(): void {
    this.#ids.invalidate()
  }

  has(id: string): boolean {
    return this.#ids.data?.includes(id) ?? false
  }

  /** `request` is the request that starts the script. After that, the main process knows whether it is running. */
  async add(id: string, request: Promise<unknown>): Promise<void> {
    this.#begun.add(id)
    this.#ids.setValue([...(this.#ids.data ?? []), id])
    try {
      await request
      this.#begun.delete(id)
      this.#ids.invalidate()
    } catch {
      this.delete(id)
    }
  }

  delete(id: string): void {
    this.#begun.delete(id)
    this.#ids.setValue((this.#ids.data ?? []).filter(each => each !== id))
  }
}

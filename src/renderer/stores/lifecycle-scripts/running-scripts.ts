import { Resource } from '../../core/resource/index.ts'

const POLL_INTERVAL_MS = 3000

/**
 * Which scripts of a workspace run, by their ids. Their end is heard only where it ends their shell too, so it is asked
 * for again and again while somebody looks.
 */
export class RunningScripts {
  readonly #ids: Resource<string[]>
  /** About to run. The main process does not know it yet. */
  readonly #begun = new Set<string>()

  constructor(read: () => Promise<string[]>) {
    this.#ids = new Resource(
      async () => [...(await read()), ...this.#begun],
      [{ kind: 'poll', intervalMs: POLL_INTERVAL_MS, demandGated: true, pauseWhenHidden: true }],
    )
  }

  has(id: string): boolean {
    return this.#ids.data?.includes(id) ?? false
  }

  /** `request` has the main process run it. Once that is answered, the main process knows how the script is. */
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

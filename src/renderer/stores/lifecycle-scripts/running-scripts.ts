import { Resource } from '../../core/resource/index.ts'

const POLL_INTERVAL_MS = 3000

/**
 * Which scripts of a workspace run, by their ids. Their end is heard only where it ends their shell too, so it is asked
 * for again and again while somebody looks.
 */
export class RunningScripts {
  readonly #ids: Resource<string[]>
  /** About to run. The main process may not know it yet. */
  readonly #begun = new Set<string>()

  constructor(read: () => Promise<string[]>) {
    const readAll = async () => {
      const ids = await read()
      for (const id of ids) this.#begun.delete(id)
      return [...ids, ...this.#begun]
    }
    this.#ids = new Resource(readAll, [
      { kind: 'poll', intervalMs: POLL_INTERVAL_MS, demandGated: true, pauseWhenHidden: true },
    ])
  }

  has(id: string): boolean {
    return this.#ids.data?.includes(id) ?? false
  }

  add(id: string): void {
    this.#begun.add(id)
    this.#ids.setValue([...(this.#ids.data ?? []), id])
  }

  delete(id: string): void {
    this.#begun.delete(id)
    this.#ids.setValue((this.#ids.data ?? []).filter(each => each !== id))
  }
}

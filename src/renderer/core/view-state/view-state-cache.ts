import { rpc } from '../rpc/index.ts'

/** The saved snapshots, so that opening a project or a task need not ask for its own. */
export class ViewStateCache {
  readonly #map = new Map<string, unknown>()

  populate(entries: Record<string, unknown>): void {
    for (const [key, value] of Object.entries(entries)) this.#map.set(key, value)
  }

  /** The saved snapshot, or null where there is none. What the caller makes of it is the caller's. */
  async get(key: string): Promise<unknown> {
    if (this.#map.has(key)) return this.#map.get(key)
    const value = (await rpc.viewState.get(key)) ?? null
    if (value !== null) this.#map.set(key, value)
    return value
  }

  set(key: string, value: unknown): void {
    this.#map.set(key, value)
  }

  delete(key: string): void {
    this.#map.delete(key)
  }
}

export const viewStateCache = new ViewStateCache()

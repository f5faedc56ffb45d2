import { rpc } from '../rpc/index.ts'

/** Caches the saved snapshots, so that opening a project or a task needs no request. */
export class ViewStateCache {
  readonly #map = new Map<string, unknown>()
  #loading: Promise<Record<string, unknown>> | undefined

  /** Loads all snapshots when the window starts. `get` waits for this. */
  async load(): Promise<Record<string, unknown>> {
    this.#loading = rpc.viewState.getAll()
    const saved = await this.#loading
    for (const [key, value] of Object.entries(saved)) this.#map.set(key, value)
    return saved
  }

  /** Returns the saved snapshot, or null if there is none. Its format is not checked. */
  async get(key: string): Promise<unknown> {
    await this.#loading?.catch(() => {})
    if (this.#map.has(key)) return this.#map.get(key)
    const value = (await rpc.viewState.get(key)) ?? null
    if (value !== null) this.#map.set(key, value)
    return value
  }

  /** Like `get`, but returns undefined when there is none or it can't be read, so that a store can open without it. */
  async find<T>(key: string): Promise<T | undefined> {
    return ((await this.get(key).catch(() => null)) as T | null) ?? undefined
  }

  set(key: string, value: unknown): void {
    this.#map.set(key, value)
  }

  delete(key: string): void {
    this.#map.delete(key)
  }
}

export const viewStateCache = new ViewStateCache()

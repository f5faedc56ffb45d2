import { rpc } from '../rpc/index.ts'

/** The saved snapshots, so that opening a project or a task need not ask for its own. */
export class ViewStateCache {
  readonly #map = new Map<string, unknown>()
  #loading: Promise<Record<string, unknown>> | undefined

  /** Reads all at once, at the start of the window. Whoever asks for one meanwhile waits for that. */
  async load(): Promise<Record<string, unknown>> {
    this.#loading = rpc.viewState.getAll()
    const saved = await this.#loading
    for (const [key, value] of Object.entries(saved)) this.#map.set(key, value)
    return saved
  }

  /** The saved snapshot, or null where there is none. What the caller makes of it is the caller's. */
  async get(key: string): Promise<unknown> {
    await this.#loading?.catch(() => {})
    if (this.#map.has(key)) return this.#map.get(key)
    const value = (await rpc.viewState.get(key)) ?? null
    if (value !== null) this.#map.set(key, value)
    return value
  }

  /** The same for a store that is worth more than what it remembers: undefined also where that can't be read. */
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

// oxlint-disable-next-line typescript/no-explicit-any -- each bus names its own arguments
type Handler = (...args: any[]) => unknown
export type HookErrorHandler = (name: string, context: { error: string }) => void

/** How services of the main process tell each other what happened, without knowing who listens. */
export class HookCore<Hooks extends { [K in keyof Hooks]: Handler }> {
  readonly #handlers = new Map<keyof Hooks, Set<Handler>>()
  readonly #onError: HookErrorHandler

  constructor(onError: HookErrorHandler) {
    this.#onError = onError
  }

  on<K extends keyof Hooks>(name: K, handler: Hooks[K]): () => void {
    const handlers = this.#handlers.get(name) ?? new Set()
    this.#handlers.set(name, handlers)
    handlers.add(handler)
    return () => void handlers.delete(handler)
  }

  /** Calls the handlers one after the other. Throws the first error and skips the remaining handlers. */
  async callHook<K extends keyof Hooks>(name: K, ...args: Parameters<Hooks[K]>): Promise<void> {
    for (const handler of this.#of(name)) await handler(...args)
  }

  /** Calls all handlers without waiting for them. Their errors are reported and not thrown. */
  callHookBackground<K extends keyof Hooks>(name: K, ...args: Parameters<Hooks[K]>): void {
    const report = (error: unknown) => this.#onError(String(name), { error: String(error) })
    for (const handler of this.#of(name)) {
      try {
        Promise.resolve(handler(...args)).catch(report)
      } catch (error) {
        report(error)
      }
    }
  }

  #of(name: keyof Hooks): Iterable<Handler> {
    return this.#handlers.get(name) ?? []
  }
}

import type { BootstrapStatus } from '#shared/lifecycle.ts'
import { err, ok, type Result } from '#shared/result.ts'

interface LifecycleHooks<T> {
  preProvision?(id: string): unknown
  postProvision?(id: string, value: T): unknown
  preTeardown?(id: string, value: T): unknown
  postTeardown?(id: string, value: T): unknown
}

/**
 * Things that are set up and torn down, such as open projects and live tasks. Requests for the same thing at the same
 * time share one run.
 */
export class LifecycleMap<T, ProvisionError, TeardownError> {
  readonly #active = new Map<string, T>()
  readonly #provisioning = new Map<string, Promise<Result<T, ProvisionError>>>()
  readonly #tearingDown = new Map<string, Promise<Result<undefined, TeardownError>>>()
  readonly #errors = new Map<string, ProvisionError>()
  readonly #hooks: LifecycleHooks<T>

  constructor(hooks: LifecycleHooks<T> = {}) {
    this.#hooks = hooks
  }

  /** Also returns a thing that is being torn down. */
  get(id: string): T | undefined {
    return this.#active.get(id)
  }

  isEnding(id: string): boolean {
    return this.#tearingDown.has(id)
  }

  keys(): string[] {
    return [...this.#active.keys()]
  }

  bootstrapStatus(id: string, formatError: (error: ProvisionError) => string): BootstrapStatus {
    if (this.#active.has(id)) return { status: 'ready' }
    if (this.#provisioning.has(id)) return { status: 'bootstrapping' }
    const error = this.#errors.get(id)
    return error === undefined ? { status: 'not-started' } : { status: 'error', message: formatError(error) }
  }

  provision(id: string, run: () => Promise<Result<T, ProvisionError>>): Promise<Result<T, ProvisionError>> {
    const active = this.#active.get(id)
    if (active !== undefined) return Promise.resolve(ok(active))
    return shared(this.#provisioning, id, async () => {
      await this.#hooks.preProvision?.(id)
      const result = await run()
      if (result.success) {
        this.#active.set(id, result.data)
        this.#errors.delete(id)
        await this.#hooks.postProvision?.(id, result.data)
      } else {
        this.#errors.set(id, result.error)
      }
      return result
    })
  }

  /** Returns undefined when there is no such thing. It is removed afterwards, even if the run failed. */
  async teardown(
    id: string,
    run: (value: T) => Promise<Result<unknown, TeardownError>>,
  ): Promise<Result<undefined, TeardownError> | undefined> {
    const value = this.#active.get(id)
    if (value === undefined) return undefined
    return shared(this.#tearingDown, id, async () => {
      try {
        await this.#hooks.preTeardown?.(id, value)
        const result = await run(value)
        return result.success ? ok() : err(result.error)
      } finally {
        this.#active.delete(id)
        this.#tearingDown.delete(id)
        await this.#hooks.postTeardown?.(id, value)
      }
    })
  }
}

/** The run is registered before it starts, so that a second caller finds it. */
function shared<T>(pending: Map<string, Promise<T>>, id: string, run: () => Promise<T>): Promise<T> {
  const existing = pending.get(id)
  if (existing) return existing
  const promise = Promise.resolve()
    .then(run)
    .finally(() => {
      if (pending.get(id) === promise) pending.delete(id)
    })
  pending.set(id, promise)
  return promise
}

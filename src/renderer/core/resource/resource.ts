import { makeObservable, observable, onBecomeObserved, onBecomeUnobserved, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { whileVisible } from './while-visible.ts'

/** What an event handler can do with the value. */
export interface ResourceContext<T> {
  readonly data: T | null
  reload(): void
  set(data: T): void
  /** Changes the value in place. Does nothing while there is no value. */
  mutate(change: (data: T) => void): void
}

/** When a resource loads. */
export type ResourceStrategy<T> =
  /** Loads when the value is first observed. */
  | { kind: 'demand' }
  /**
   * Loads at intervals. With `demandGated` only while the value is observed, and with `pauseWhenHidden` only while the
   * window is visible.
   */
  | { kind: 'poll'; intervalMs: number; pauseWhenHidden?: boolean; demandGated?: boolean }
  | {
      kind: 'event'
      // oxlint-disable-next-line typescript/no-explicit-any -- the strategies of one resource hear different events
      subscribe: (handler: (event?: any) => void) => () => void
      // oxlint-disable-next-line typescript/no-explicit-any
      onEvent: 'reload' | ((event: any, context: ResourceContext<T>) => void)
      /**
       * For "reload": waits this long after the last event of a burst, which then causes a single load. If the events
       * never pause, it still loads every few of these times.
       */
      debounceMs?: number
      /**
       * For "reload": events that arrive while nobody observes the value cause a load once somebody does. `start` then
       * does not load.
       */
      demandGated?: boolean
    }

/** If events never pause, as while a program writes a log, the value loads after this many times `debounceMs`. */
const MAX_WAITS = 5

/**
 * A value from the main process that is kept up to date. While it loads, and when a load fails, the last good value
 * stays. MobX observes the value as a whole, not its fields.
 */
export class Resource<T> {
  loading = false
  /** The error message of the last load, if it failed. */
  error: string | undefined = undefined
  /**
   * Milliseconds since 1970, or 0 before the first value. It grows with every new value, so it can be used to detect
   * changes.
   */
  lastUpdatedAt = 0

  readonly #data
  readonly #fetch: (() => Promise<T>) | undefined
  readonly #strategies: ResourceStrategy<T>[]
  #inFlight: Promise<void> | undefined
  #isOutdated = false
  #isObserved = false
  /** True when an event arrived while nobody observed the value. */
  #isBehind = false
  /** Stop everything that `start` and the constructor have subscribed to. */
  #stops: (() => void)[] = []

  constructor(
    fetch: (() => Promise<T>) | undefined,
    strategies: ResourceStrategy<T>[] = [],
    { init = null }: { init?: T | null } = {},
  ) {
    this.#fetch = fetch
    this.#strategies = strategies
    // A value that was changed in place is the same object, so observers must be notified even for equal values.
    this.#data = observable.box(init, { deep: false, equals: () => false })
    makeObservable(this, { loading: true, error: true, lastUpdatedAt: true })
    for (const strategy of strategies) this.#followObservers(strategy)
  }

  get data(): T | null {
    return this.#data.get()
  }

  /** Returns the running load if there is one. Never rejects; see `error`. */
  load(): Promise<void> {
    if (!this.#fetch) return Promise.resolve()
    this.#inFlight ??= this.#loadOnce(this.#fetch).finally(() => {
      this.#inFlight = undefined
      if (!this.#isOutdated) return
      this.#isOutdated = false
      void this.load()
    })
    return this.#inFlight
  }

  /** Resolves when the value is up to date, or when it could not be loaded. */
  async ensure(): Promise<void> {
    if (this.data === null || this.#isBehind) await this.load()
  }

  /**
   * Reports that the value has changed at its source. A running load may have missed the change, so another one
   * follows.
   */
  invalidate(): void {
    if (this.#inFlight) this.#isOutdated = true
    else void this.load()
  }

  /** Replaces the value without a load. */
  setValue(data: T): void {
    runInAction(() => {
      this.#data.set(data)
      this.lastUpdatedAt = Math.max(Date.now(), this.lastUpdatedAt + 1)
    })
  }

  /** Starts the event subscriptions and polls, and loads the value. */
  start(): void {
    for (const strategy of this.#strategies) {
      if (strategy.kind === 'event') {
        this.#stops.push(this.#followEvent(strategy))
        if (!strategy.demandGated) void this.load()
      } else if (strategy.kind === 'poll' && !strategy.demandGated) {
        this.#stops.push(this.#poll(strategy))
        void this.load()
      }
    }
  }

  /** Stops all automatic loads for good, even if the value is still observed. */
  dispose(): void {
    this.#isOutdated = false
    for (const stop of this.#stops.splice(0)) stop()
  }

  async #loadOnce(fetch: () => Promise<T>): Promise<void> {
    this.#isBehind = false
    runInAction(() => {
      this.loading = true
    })
    try {
      const data = await fetch()
      runInAction(() => {
        this.setValue(data)
        this.error = undefined
        this.loading = false
      })
    } catch (error) {
      runInAction(() => {
        this.error = errorMessage(error) || String(error)
        this.loading = false
      })
    }
  }

  #followObservers(strategy: ResourceStrategy<T>): void {
    if (strategy.kind === 'demand') {
      const forget = onBecomeObserved(this.#data, () => {
        // This can run while a component renders, when no state may change.
        if (this.data === null) queueMicrotask(() => void this.load())
      })
      this.#stops.push(forget)
    } else if (strategy.kind === 'poll' && strategy.demandGated) {
      let stopPoll: (() => void) | undefined
      const stop = () => {
        stopPoll?.()
        stopPoll = undefined
      }
      const forgetStart = onBecomeObserved(this.#data, () => {
        queueMicrotask(() => void this.load())
        stopPoll ??= this.#poll(strategy)
      })
      const forgetEnd = onBecomeUnobserved(this.#data, stop)
      this.#stops.push(forgetStart, forgetEnd, stop)
    } else if (strategy.kind === 'event' && strategy.demandGated) {
      const forgetStart = onBecomeObserved(this.#data, () => {
        this.#isObserved = true
        if (this.#isBehind) queueMicrotask(() => void this.load())
      })
      const forgetEnd = onBecomeUnobserved(this.#data, () => {
        this.#isObserved = false
      })
      this.#stops.push(forgetStart, forgetEnd)
    }
  }

  #poll({ intervalMs, pauseWhenHidden }: ResourceStrategy<T> & { kind: 'poll' }): () => void {
    const run = () => {
      const timer = setInterval(() => void this.load(), intervalMs)
      return () => clearInterval(timer)
    }
    return pauseWhenHidden ? whileVisible(run) : run()
  }

  #followEvent({ subscribe, onEvent, debounceMs, demandGated }: ResourceStrategy<T> & { kind: 'event' }): () => void {
    let timer: ReturnType<typeof setTimeout> | undefined
    let latest = 0
    const load = () => {
      timer = undefined
      this.invalidate()
    }
    const unsubscribe = subscribe(event => {
      if (onEvent !== 'reload') {
        runInAction(() => onEvent(event, contextOf(this)))
      } else if (demandGated && !this.#isObserved) {
        this.#isBehind = true
      } else if (debounceMs) {
        const now = performance.now()
        if (timer === undefined) latest = now + MAX_WAITS * debounceMs
        clearTimeout(timer)
        timer = setTimeout(load, Math.min(debounceMs, latest - now))
      } else {
        this.invalidate()
      }
    })
    return () => {
      unsubscribe()
      clearTimeout(timer)
    }
  }
}

function contextOf<T>(resource: Resource<T>): ResourceContext<T> {
  return {
    get data() {
      return resource.data
    },
    reload: () => resource.invalidate(),
    set: data => resource.setValue(data),
    mutate: change => {
      const { data } = resource
      if (data === null) return
      change(data)
      resource.setValue(data)
    },
  }
}

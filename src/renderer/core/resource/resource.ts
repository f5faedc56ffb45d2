import { makeObservable, observable, onBecomeObserved, onBecomeUnobserved, runInAction } from 'mobx'

import { errorMessage } from '#shared/error-message.ts'

import { whileVisible } from './while-visible.ts'

/** What an event may do to the value. */
export interface ResourceContext<T> {
  readonly data: T | null
  reload(): void
  set(data: T): void
  /** Changes the value in place; does nothing while there is none. */
  mutate(change: (data: T) => void): void
}

/** When a resource loads. */
export type ResourceStrategy<T> =
  /** As soon as somebody looks at it and there is no value yet. */
  | { kind: 'demand' }
  /** Again and again; `demandGated` only while somebody looks, `pauseWhenHidden` only while the window can be seen. */
  | { kind: 'poll'; intervalMs: number; pauseWhenHidden?: boolean; demandGated?: boolean }
  | {
      kind: 'event'
      // oxlint-disable-next-line typescript/no-explicit-any -- the strategies of one resource hear different events
      subscribe: (handler: (event?: any) => void) => () => void
      // oxlint-disable-next-line typescript/no-explicit-any
      onEvent: 'reload' | ((event: any, context: ResourceContext<T>) => void)
      /** For "reload": a burst of events makes one load, this long after the last of them. */
      debounceMs?: number
      /** For "reload": what happens while nobody looks is read when somebody does. `start` does not load then. */
      demandGated?: boolean
    }

/**
 * A value of the main process that is kept fresh. It keeps its last good value while it loads and when a
 * load fails. The value itself is observed as a whole, not field by field.
 */
export class Resource<T> {
  loading = false
  /** Why the last load failed. */
  error: string | undefined = undefined
  /** Grows with every new value, so that it also tells values apart. Milliseconds since 1970; 0 before the first. */
  lastUpdatedAt = 0

  readonly #data
  readonly #fetch: (() => Promise<T>) | undefined
  readonly #strategies: ResourceStrategy<T>[]
  #inFlight: Promise<void> | undefined
  #isOutdated = false
  #isObserved = false
  /** Something has happened that nobody has looked at since. */
  #isBehind = false
  /** What `start` has begun, and what follows whoever looks at the value. */
  #stops: (() => void)[] = []

  constructor(
    fetch: (() => Promise<T>) | undefined,
    strategies: ResourceStrategy<T>[] = [],
    { init = null }: { init?: T | null } = {},
  ) {
    this.#fetch = fetch
    this.#strategies = strategies
    // A value that was changed in place is the same object, and yet news.
    this.#data = observable.box(init, { deep: false, equals: () => false })
    makeObservable(this, { loading: true, error: true, lastUpdatedAt: true })
    for (const strategy of strategies) this.#followObservers(strategy)
  }

  get data(): T | null {
    return this.#data.get()
  }

  /** Joins a load that is under way. Never fails: see `error`. */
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

  /** Settles when the value is there and up to date, or when it could not be loaded. */
  async ensure(): Promise<void> {
    if (this.data === null || this.#isBehind) await this.load()
  }

  /** The value has changed at its source: a load that is under way may have missed it, so another one follows. */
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

  /** Begins to follow events and time, and loads. */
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

  /** For good: nothing loads by itself any more, whoever still looks at the value. */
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
        // A component is just being rendered, during which no state may change.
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
    const unsubscribe = subscribe(event => {
      if (onEvent !== 'reload') {
        runInAction(() => onEvent(event, contextOf(this)))
      } else if (demandGated && !this.#isObserved) {
        this.#isBehind = true
      } else if (debounceMs) {
        clearTimeout(timer)
        timer = setTimeout(() => this.invalidate(), debounceMs)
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

import { createContext, Script, type Context } from 'node:vm'

let context: Context | undefined
const CALL = new Script('work()')

/**
 * Limits the time for synchronous work with a stranger's patterns, some of which take for ever. Only what `node:vm` runs
 * can be stopped in the middle of a regular expression.
 */
export class TimeLimit {
  #restMs: number

  /** The time for all calls of `run` together. */
  constructor(ms: number) {
    this.#restMs = ms
  }

  /** Throws when the time is up. */
  run<T>(work: () => T): T {
    if (this.#restMs <= 0) throw new Error('The time is up')
    context ??= createContext({})
    context.work = work
    const start = performance.now()
    try {
      return CALL.runInContext(context, { timeout: Math.ceil(this.#restMs) }) as T
    } finally {
      this.#restMs -= performance.now() - start
    }
  }
}

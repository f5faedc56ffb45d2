import { setTimeout as sleep } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'

/** Lets a burst of requests through, and then as many a second as flow back. */
export class RateLimiter {
  readonly #capacity: number
  readonly #refillRate: number
  #tokens: number
  /** Of a clock that nobody can set back. */
  #lastRefill = performance.now()

  constructor(capacity: number, refillRate: number) {
    this.#capacity = capacity
    this.#refillRate = refillRate
    this.#tokens = capacity
  }

  /** Settles when the caller may send one request. */
  async acquire(): Promise<void> {
    this.#refill()
    if (this.#tokens < 1) {
      await sleep(Math.ceil(((1 - this.#tokens) / this.#refillRate) * 1000))
      this.#refill()
    }
    this.#tokens = Math.max(0, this.#tokens - 1)
  }

  #refill(): void {
    const now = performance.now()
    const refilled = ((now - this.#lastRefill) / 1000) * this.#refillRate
    this.#tokens = Math.min(this.#capacity, this.#tokens + refilled)
    this.#lastRefill = now
  }
}

export const githubRateLimiter = new RateLimiter(20, 10)

interface RetryOptions {
  maxAttempts?: number
  initialDelayMs?: number
  maxDelayMs?: number
  signal?: AbortSignal
}

/** Repeats what failed for a reason that may pass by itself, after twice the time at each turn. */
export async function withRetry<T>(
  work: () => Promise<T>,
  { maxAttempts = 3, initialDelayMs = 1000, maxDelayMs = 30_000, signal }: RetryOptions = {},
): Promise<T> {
  let delay = initialDelayMs
  for (let attempt = 1; ; attempt++) {
    try {
      return await work()
    } catch (error) {
      if (!mayPass(error) || attempt >= maxAttempts || signal?.aborted) throw error
      log.warn('withRetry: retrying after error', { attempt, status: statusOf(error), delay })
      await sleep(delay, undefined, { signal }).catch(() => {
        throw error
      })
      delay = Math.min(delay * 2, maxDelayMs)
    }
  }
}

function statusOf(error: unknown): number | undefined {
  return (error as { status?: number } | undefined)?.status
}

/** No answer came, or one that says that the service is busy or broken. */
function mayPass(error: unknown): boolean {
  const status = statusOf(error)
  return status === undefined || status === 429 || status >= 500
}

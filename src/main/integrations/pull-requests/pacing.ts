import { setTimeout as sleep } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'

/** Allows a burst of requests, and then a fixed number of requests a second. */
export class RateLimiter {
  readonly #capacity: number
  readonly #refillRate: number
  #tokens: number
  /** From `performance.now()`, since the system clock can be set back. */
  #lastRefill = performance.now()

  constructor(capacity: number, refillRate: number) {
    this.#capacity = capacity
    this.#refillRate = refillRate
    this.#tokens = capacity
  }

  /** Resolves when the caller may send one request. */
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

/** Retries after temporary failures, and doubles the delay each time. */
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

/** Whether a retry may help: there was no answer, or the service is busy or broken. */
function mayPass(error: unknown): boolean {
  const status = statusOf(error)
  return status === undefined || status === 429 || status >= 500
}

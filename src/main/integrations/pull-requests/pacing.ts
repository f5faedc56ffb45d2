import { setTimeout as sleep } from 'node:timers/promises'

import { log } from '../../core/log/index.ts'
import { type GitHubClient, RateLimitError, readRateLimit } from '../github/index.ts'

/** Longer pauses are reported instead of waited for, or a sync would seem to run for an hour. */
const LONGEST_WAIT_MS = 60_000

/** Allows a burst of requests, and then a fixed number of requests a second. */
export class RateLimiter {
  readonly #capacity: number
  readonly #refillRate: number
  #tokens: number
  /** From `performance.now()`, since the system clock can be set back. */
  #lastRefill = performance.now()
  /** GitHub counts the requests of each person, and each has a client of their own. */
  readonly #limits = new WeakMap<GitHubClient, RateLimitError>()

  constructor(capacity: number, refillRate: number) {
    this.#capacity = capacity
    this.#refillRate = refillRate
    this.#tokens = capacity
  }

  /** When GitHub refuses a request because there were too many, all later ones wait as long as it says. */
  async run<T>(client: GitHubClient, send: () => Promise<T>, signal?: AbortSignal): Promise<T> {
    const limit = this.#limits.get(client)
    if (limit && limit.msLeft > LONGEST_WAIT_MS) throw limit
    if (limit && limit.msLeft > 0) await sleep(limit.msLeft, undefined, { signal })
    await this.acquire()
    return send().catch((error: unknown) => {
      const refusal = readRateLimit(error)
      if (refusal) this.#limits.set(client, refusal)
      throw refusal ?? error
    })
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
  if (error instanceof RateLimitError) return error.msLeft <= LONGEST_WAIT_MS
  const status = statusOf(error)
  return status === undefined || status === 429 || status >= 500
}

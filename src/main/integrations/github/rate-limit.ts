/** How long to wait after a burst of requests when GitHub does not say it. */
const BURST_PAUSE_MS = 60_000
const HOUR_MS = 3_600_000

/** GitHub wants no more requests for some time, from the whole program. */
export class RateLimitError extends Error {
  readonly #until: number

  constructor(ms: number, cause: unknown) {
    const until = Date.now() + ms
    const time = new Date(until).toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })
    super(`GitHub has had too many requests, and accepts the next ones at ${time}.`, { cause })
    this.name = 'RateLimitError'
    this.#until = until
  }

  get msLeft(): number {
    const left = this.#until - Date.now()
    // No limit lasts longer than an hour, so the clock was set back.
    return left > HOUR_MS ? 0 : Math.max(left, 0)
  }
}

interface Refusal {
  status?: number
  message?: string
  /** GraphQL reports a limit in an answer with status 200. */
  errors?: { type?: string }[]
  headers?: Headers
  response?: { headers?: Headers }
}
type Headers = Record<string, string | undefined>

/** Returns undefined if the request failed for another reason. */
export function readRateLimit(error: unknown): RateLimitError | undefined {
  const { status, message = '', errors = [], response, headers = response?.headers ?? {} } = error as Refusal
  const isLimit = status === 403 || status === 429 || errors.some(({ type }) => type?.startsWith('RATE_LIMIT'))
  if (!isLimit) return undefined
  const seconds = Number(headers['retry-after'])
  if (seconds > 0) return new RateLimitError(seconds * 1000, error)
  if (headers['x-ratelimit-remaining'] === '0') {
    // Compared with GitHub's own clock, since the one of this computer can be wrong.
    const now = Date.parse(headers.date ?? '') || Date.now()
    const ms = Number(headers['x-ratelimit-reset']) * 1000 - now
    return new RateLimitError(Math.min(Math.max(ms, 1000), HOUR_MS), error)
  }
  return status === 429 || /secondary rate limit/i.test(message) ? new RateLimitError(BURST_PAUSE_MS, error) : undefined
}

/*
 * Checks the pauses of the rate limiter and of the retries on a simulated clock. The replaced
 * sleep moves clock.now forward and performance.now reads it, so the expected times are exact and
 * no test really waits.
 */
import { beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { RateLimiter, withRetry } from './pacing.ts'

/**
 * Hoisted because vi.mock is moved above the imports, and its factory refers to this object.
 */
const clock = vi.hoisted(() => ({ now: 0, onSleep: () => {} }))

// A clock that only advances while somebody waits.
vi.mock('node:timers/promises', () => ({
  async setTimeout(ms: number, _value?: unknown, { signal }: { signal?: AbortSignal } = {}) {
    // Runs before the signal is checked, so a test can abort in the middle of a pause.
    clock.onSleep()
    signal?.throwIfAborted()
    clock.now += ms
  },
}))

beforeEach(() => {
  clock.now = 0
  clock.onSleep = () => {}
  vi.spyOn(performance, 'now').mockImplementation(() => clock.now)
  return () => void vi.restoreAllMocks()
})

test('after a burst, requests go out as fast as the service takes them, even if the system clock changes', async () => {
  const limiter = new RateLimiter(20, 10)
  for (let count = 0; count < 20; count++) await limiter.acquire()
  expect(clock.now).toBe(0)
  vi.spyOn(Date, 'now').mockReturnValue(0)
  await limiter.acquire()
  // The burst used all 20 tokens, and at 10 a second the next one takes 100 ms.
  expect(clock.now).toBe(100)
  clock.now += 75
  await limiter.acquire()
  // The 75 ms brought 0.75 of a token, so only 25 ms were left to wait: 100 + 75 + 25.
  expect(clock.now).toBe(200)
})

// Three tries have two pauses between them, 1000 and 2000 ms.
test.each([
  [502, 3, 3000],
  [429, 3, 3000],
  [undefined, 3, 3000],
  [401, 1, 0],
  [404, 1, 0],
])('a failure with the status %s means %i tries in %i ms', async (status, tries, time) => {
  if (tries > 1) expectLogged(/withRetry: retrying after error/)
  const work = vi.fn(() => Promise.reject(Object.assign(new Error('no'), { status })))
  await expect(withRetry(work)).rejects.toThrow('no')
  expect([work.mock.calls.length, clock.now]).toEqual([tries, time])
})

test('nothing is retried after a success or an abort', async () => {
  expectLogged(/withRetry: retrying after error/)
  const work = vi.fn().mockRejectedValueOnce(new Error('no')).mockResolvedValue('answer')
  expect([await withRetry(work), clock.now]).toEqual(['answer', 1000])

  const gone = new AbortController()
  // The abort ends the first pause, and the caller still gets the error of the work, not that of
  // the abort.
  clock.onSleep = () => gone.abort()
  const failing = vi.fn().mockRejectedValue(new Error('first'))
  await expect(withRetry(failing, { signal: gone.signal })).rejects.toThrow('first')
  expect(failing).toHaveBeenCalledTimes(1)
})

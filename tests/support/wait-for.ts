import { setTimeout as sleep } from 'node:timers/promises'

/** Much longer than anything should take. On a busy machine the window alone needs half a minute to open. */
export const PATIENCE_MS = 90_000

/**
 * Retries until `attempt` returns a value, and ignores its errors. After the time limit it throws an error that names
 * `what`.
 */
export async function waitFor<T>(
  what: string,
  attempt: () => T | undefined | Promise<T | undefined>,
  timeoutMs = PATIENCE_MS,
): Promise<T> {
  const end = Date.now() + timeoutMs
  let last: unknown
  while (Date.now() < end) {
    const began = performance.now()
    try {
      const answer = await attempt()
      if (answer !== undefined && answer !== false) return answer
    } catch (error) {
      last = error
    }
    // An attempt may block this process, for example by a command. The thing it waits for then needs as much time to
    // continue.
    await sleep(Math.max(20, performance.now() - began))
  }
  throw new Error(`Waited ${timeoutMs / 1000} s for ${what}`, { cause: last })
}

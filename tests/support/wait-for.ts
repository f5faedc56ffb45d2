import { setTimeout as sleep } from 'node:timers/promises'

/** Much longer than anything takes: on a busy machine the window alone needs half a minute to open. */
export const PATIENCE_MS = 90_000

/** Tries until there is an answer; a failure counts as none. Says what it waited for when there is none in time. */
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
    // A look may hold this process up, by a command for instance. What it waits for then needs as much time to go on.
    await sleep(Math.max(20, performance.now() - began))
  }
  throw new Error(`Waited ${timeoutMs / 1000} s for ${what}`, { cause: last })
}

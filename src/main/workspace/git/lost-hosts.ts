import { setTimeout as sleep } from 'node:timers/promises'

import { makeChange, NetworkError } from '../../core/http/index.ts'
import { SshConnectionError } from '../../host/ssh/index.ts'

const LOOK_EVERY_MS = 500
/** A lost connection is opened again by itself for about so long. */
const PATIENCE_MS = 60_000

/**
 * Runs git commands that must not be repeated. If the connection to the host is lost before their end, `find` looks what
 * has become of them once it is back: it returns their result, or undefined if nothing has changed. `signal` ends the
 * waiting.
 */
export async function changeOnce<T extends object>(
  change: () => Promise<T>,
  find: () => Promise<T | undefined>,
  signal?: AbortSignal,
): Promise<T> {
  const send = async () => {
    try {
      return await change()
    } catch (error) {
      if (!(error instanceof SshConnectionError)) throw error
      throw new NetworkError(error.message, 'ECONNRESET', error)
    }
  }
  return makeChange('The host', send, () => onceBack(find, signal))
}

/** Whether `changeOnce` could not find out that the change was made. Its message says what the person can do. */
export function isLost(error: unknown): error is Error {
  return error instanceof Error && error.cause instanceof NetworkError
}

/**
 * Does what can be repeated. If the connection to the host is lost before its end, it is done again once that is back.
 * `signal` ends the waiting.
 */
export async function onceBack<T>(work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  let end: number | undefined
  for (;;) {
    try {
      return await work()
    } catch (error) {
      end ??= performance.now() + PATIENCE_MS
      if (!(error instanceof SshConnectionError) || performance.now() > end) throw error
      await sleep(LOOK_EVERY_MS, undefined, { signal })
    }
  }
}

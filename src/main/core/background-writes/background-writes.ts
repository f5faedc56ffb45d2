import { errorMessage } from '#shared/error-message.ts'
import { storageFailureChannel } from '#shared/events.ts'

import { withoutWaiting } from '../db/index.ts'
import { events } from '../events/index.ts'
import { log } from '../log/index.ts'

const RETRY_MS = 1000

/** SQLite's codes for a database that is locked, full or can't be reached: the same write may succeed later. */
const PASSING = new Set([5, 6, 7, 8, 10, 13, 14])

/** All instances with waiting values. */
const behind = new Set<Pick<BackgroundWrites<unknown>, 'tryKey' | 'keys'>>()
let timer: ReturnType<typeof setInterval> | undefined
let isReported = false

/**
 * Stores values that nobody waits for, such as typed text, without blocking this process while the database is locked.
 * What can't be stored is tried again until it can.
 */
export class BackgroundWrites<Value> {
  /** The values that are not stored yet. Readers must prefer them to those in the database. */
  readonly waiting = new Map<string, Value>()
  readonly #write: (key: string, value: Value) => void

  constructor(write: (key: string, value: Value) => void) {
    this.#write = write
  }

  set(key: string, value: Value): void {
    this.waiting.set(key, value)
    if (withoutWaiting(() => this.tryKey(key)) === undefined) return
    behind.add(this)
    timer ??= setInterval(retry, RETRY_MS).unref()
  }

  get keys(): Iterable<string> {
    return this.waiting.keys()
  }

  /** Returns why the value could not be stored and has to wait. */
  tryKey(key: string): string | undefined {
    try {
      this.#write(key, this.waiting.get(key)!)
    } catch (error) {
      if (PASSING.has((error as { errcode?: number }).errcode! & 0xff)) return errorMessage(error)
      // For example, its project was deleted in the meantime.
      log.error('A value cannot be stored:', { key, error })
    }
    this.waiting.delete(key)
    return undefined
  }
}

/** Returns why something still has to wait. The rest is then not tried, because it would fail for the same reason. */
function storeWaiting(): string | undefined {
  for (const writes of behind) {
    for (const key of writes.keys) {
      const reason = writes.tryKey(key)
      if (reason !== undefined) return reason
    }
    behind.delete(writes)
  }
  clearInterval(timer)
  timer = undefined
  return undefined
}

function retry(): void {
  const reason = withoutWaiting(storeWaiting)
  if (reason === undefined && !isReported) return
  isReported = reason !== undefined
  events.emit(storageFailureChannel, { reason: reason ?? null })
}

/** Returns why something is still not stored, after trying once more. */
export function findUnstored(): string | undefined {
  return behind.size > 0 ? withoutWaiting(storeWaiting) : undefined
}

/** The last try before the program ends, which waits for a locked database. Returns why something is still not stored. */
export function storeWaitingNow(): string | undefined {
  return behind.size > 0 ? storeWaiting() : undefined
}

import { errorMessage } from '#shared/error-message.ts'
import type { LifecycleError } from '#shared/lifecycle.ts'

import { TimeoutSignal } from './with-timeout.ts'

export function toLifecycleError(error: unknown): LifecycleError {
  const message = errorMessage(error)
  return error instanceof TimeoutSignal ? { type: 'timeout', message, timeout: error.ms } : { type: 'error', message }
}

import { errorMessage } from '#shared/error-message.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { log } from '../log/index.ts'

/** Runs the work of a request that never fails: an error is logged after `failure`, and its message is the answer. */
export async function answer<T>(failure: string, work: () => T | Promise<T>): Promise<Result<T, string>> {
  try {
    return ok(await work())
  } catch (error) {
    log.error(failure, error)
    return err(errorMessage(error))
  }
}

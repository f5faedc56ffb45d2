import { setTimeout as sleep } from 'node:timers/promises'

import { errorMessage } from '#shared/error-message.ts'

import { log } from '../log/index.ts'
import { NetworkError, wasNeverSent, type StatusError } from './http.ts'

/** The service may still be at work on a request that it has not answered. */
const SECOND_LOOK_MS = 3000

/**
 * Sends a request that changes something on a service. If its answer gets lost, the service may have made the change all
 * the same. So `find` then looks there: it returns what the answer would have said, or undefined if nothing has changed.
 */
export async function makeChange<T extends object>(
  service: string,
  send: () => Promise<T>,
  find: () => Promise<T | undefined>,
): Promise<T> {
  try {
    return await send()
  } catch (error) {
    if (!isAnswerLost(error)) throw error
    log.info(`${service} did not answer a change:`, errorMessage(error))
    const found = await look(find).catch((reason: unknown) => {
      log.info(`${service} did not say what has become of a change:`, errorMessage(reason))
      const advice = 'It may have done this all the same, so look there before you try again.'
      throw new Error(`${service} did not answer. ${advice}`, { cause: error })
    })
    if (found !== undefined) return found
    throw new Error(`${service} did not answer, and has not done this so far. Try it again.`, { cause: error })
  }
}

async function look<T>(find: () => Promise<T | undefined>): Promise<T | undefined> {
  const found = await find()
  if (found !== undefined) return found
  await sleep(SECOND_LOOK_MS)
  return find()
}

/** A gateway before the service can also give it up, and answers with such a status. */
function isAnswerLost(error: unknown): boolean {
  const { statusCode = 0, status = statusCode, cause } = error as Partial<StatusError> & { status?: number }
  const failure = [error, cause].find(each => each instanceof NetworkError)
  return failure ? !wasNeverSent(failure) : status >= 500
}

import type { Failure, Result } from '#shared/result.ts'

/** Returns why a request failed, in the words of the main process. */
export function failureText(error: Failure | string): string {
  return typeof error === 'string' ? error : error.message
}

/** Returns the data of a request's answer: `dataOf(await rpc.git.getLog(…))`. Throws if the request failed. */
export function dataOf<T>(answer: Result<T, Failure | string>): T {
  if (answer.success) return answer.data
  throw new Error(failureText(answer.error))
}

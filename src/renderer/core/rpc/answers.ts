import type { Result } from '#shared/result.ts'

/** The error of a failed request. Most have a `type`, some also a message or details of their own. */
export type Failure = string | { type: string; message?: string; input?: string; status?: string }

/** Messages for errors without one, or where git only prints advice for the command line. */
const PLAIN_WORDS = new Map([
  [
    'rejected',
    'The remote has commits that are not here yet. Pull first. If there are new ones here too, run "git pull --rebase" in a terminal.',
  ],
  [
    'diverged',
    'There are new commits both here and on the remote. Run "git pull --rebase" in a terminal, or "git pull --no-rebase" to merge them, and then push.',
  ],
  ['not_found', 'The task is not live'],
])

/** Precedes git's own message, which is enough. */
const COMMAND_LINE = /^ExecError: Command failed: .*\n(?=.)/
/** The class name of the error. */
const ERROR_NAME = /^\w*Error: (?=.)/

/** Returns the reason of a failed request in words for the person, or undefined if there is nothing more to say. */
export function failureDetails(error: Failure): string | undefined {
  if (typeof error === 'string') return error || undefined
  if (error.input !== undefined) return `Invalid GitHub repository URL: "${error.input}"`
  if (error.status !== undefined) return `Remote not ready: ${error.status}`
  const { type, message } = error
  const words = message
    ?.replace(COMMAND_LINE, '')
    .replace(ERROR_NAME, '')
    .replace(/^hint:.*\n?/gm, '')
    .trim()
  // A missing thing is described by the message, if there is one.
  return (type === 'not_found' && words) || PLAIN_WORDS.get(type) || words || undefined
}

/** Like `failureDetails`, for places that must say something. */
export function failureText(error: Failure): string {
  return failureDetails(error) ?? (typeof error === 'string' ? 'Something went wrong' : error.type)
}

/** Returns the data of a request's answer: `dataOf(await rpc.git.getLog(…))`. Throws if the request failed. */
export function dataOf<T>(answer: Result<T, Failure>): T {
  if (answer.success) return answer.data
  throw new Error(failureText(answer.error))
}

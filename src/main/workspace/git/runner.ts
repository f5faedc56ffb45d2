import type { ExecOptions, ExecResult, IExecutionContext } from '../../host/exec/index.ts'

/** Runs git with these arguments in one working copy. A failed command throws an `ExecError`. */
export type GitRunner = (args: string[], options?: ExecOptions) => Promise<ExecResult>

const ENVIRONMENT = {
  // Counts and kinds of failure are read from git's own words.
  LANGUAGE: 'en',
  // Nobody sits at a terminal here: a missing password has to be a failure, not a question.
  GIT_TERMINAL_PROMPT: '0',
}

/** For fetches that others wait for: a remote that never answers must not hold them up for ever. */
export const FETCH_LIMIT_MS = 5 * 60_000

export function createGitRunner(ctx: IExecutionContext): GitRunner {
  return (args, options) => ctx.exec('git', args, { ...options, env: { ...ENVIRONMENT, ...options?.env } })
}

/** The items of a listing made with `-z`. */
export function splitNul(text: string): string[] {
  return text.split('\0').filter(item => item !== '')
}

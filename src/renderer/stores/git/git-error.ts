export interface GitError {
  type: string
  message?: string
}

/** Where git answers with a page of advice for people at a command line. */
const PLAIN_WORDS = new Map([
  ['rejected', 'The remote has commits that are not here yet. Pull them first.'],
  ['diverged', 'There are new commits both here and on the remote. Merge or rebase them in a terminal.'],
])

/** Stands before git's own words, which say enough. */
const COMMAND_LINE = /^ExecError: Command failed: .*\n(?=.)/
/** The program's own name for a kind of failure. */
const ERROR_NAME = /^\w*Error: (?=.)/

/** For the person. */
export function gitErrorMessage({ type, message }: GitError): string | undefined {
  return (
    PLAIN_WORDS.get(type) ??
    message
      ?.replace(COMMAND_LINE, '')
      .replace(ERROR_NAME, '')
      .replace(/^hint:.*\n?/gm, '')
      .trim()
  )
}

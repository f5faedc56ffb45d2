export interface GitError {
  type: string
  message?: string
}

/** Messages for errors where git only prints advice for the command line. */
const PLAIN_WORDS = new Map([
  ['rejected', 'The remote has commits that are not here yet. Pull them first.'],
  ['diverged', 'There are new commits both here and on the remote. Merge or rebase them in a terminal.'],
])

/** Precedes git's own message, which is enough. */
const COMMAND_LINE = /^ExecError: Command failed: .*\n(?=.)/
/** The class name of the error. */
const ERROR_NAME = /^\w*Error: (?=.)/

/** Returns the message that is shown to the person. */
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

import { quoteShellArg } from '../../host/ssh/index.ts'

// Characters that end a bare word or change it. The last group does so only at its start.
const NEEDS_QUOTES = /[ \t\r\n'"\\$`;&|<>(){}[\]*?!]|^[~#=]/

/** Quotes one word for a POSIX shell, if it needs quotes. */
export function quotePosixArg(text: string): string {
  return text === '' || NEEDS_QUOTES.test(text) ? quoteShellArg(text) : text
}

/**
 * Longer arguments are passed in variables, since nested quotes make them much longer and a line may have only 128 KB.
 */
const LONGEST_IN_LINE = 1000

export interface ShellLine {
  line: string
  /** Holds the long arguments. The program itself does not get these variables. */
  env: Record<string, string>
}

export function argvToPosixShellLine(command: string, args: string[]): ShellLine {
  const env: Record<string, string> = {}
  let taken = ''
  const words = args.map((arg, index) => {
    if (arg.length <= LONGEST_IN_LINE) return quotePosixArg(arg)
    env[`TOLVAN_ARG_${index}`] = arg
    taken += `tolvan_arg_${index}=$TOLVAN_ARG_${index}; unset TOLVAN_ARG_${index}; `
    return `"$tolvan_arg_${index}"`
  })
  // People write the home folder like this in the commands of their agents.
  const program = command.startsWith('~/') ? `~/${quotePosixArg(command.slice(2))}` : quotePosixArg(command)
  const line = [program, ...words].join(' ')
  return { line: taken ? `{ ${taken}${line}; }` : line, env }
}

/** Quotes one word for a line that cmd.exe parses once. */
export function quoteForCmdExe(text: string): string {
  if (text !== '' && !/[ "^&|<>()%!]/.test(text)) return text
  const escaped = text
    .replaceAll('%', '%%')
    .replaceAll('!', '^!')
    .replace(/["^&|<>()]/g, '^$&')
  return `"${escaped}"`
}

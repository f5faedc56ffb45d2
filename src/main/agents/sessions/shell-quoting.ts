import { quoteShellArg } from '../../host/ssh/index.ts'
import { quoteWindowsArg } from '../pty/index.ts'

// Characters that end a bare word or change it. The last group does so only at its start.
const NEEDS_QUOTES = /[ \t\r\n'"\\$`;&|<>(){}[\]*?!]|^[~#=]/

/** One word for a POSIX shell, without quotes where it needs none. */
export function quotePosixArg(text: string): string {
  return text === '' || NEEDS_QUOTES.test(text) ? quoteShellArg(text) : text
}

export function argvToPosixShellLine(command: string, args: string[]): string {
  return [command, ...args].map(quotePosixArg).join(' ')
}

/** One word for a line that cmd.exe reads once. */
export function quoteForCmdExe(text: string): string {
  if (text !== '' && !/[ "^&|<>()%!]/.test(text)) return text
  const escaped = text
    .replaceAll('%', '%%')
    .replaceAll('!', '^!')
    .replace(/["^&|<>()]/g, '^$&')
  return `"${escaped}"`
}

/**
 * A line for cmd.exe that runs a batch file, which hands its arguments to the real program. Both cmd.exe and the batch
 * file take the line apart, so every character with a meaning is escaped for the one and for the other.
 */
export function batchFileLine(file: string, args: string[]): string {
  const escape = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  // A line break would end the command there.
  const words = args.map(arg => escape(escape(quoteWindowsArg(arg.replace(/\r?\n/g, ' ')))))
  return [escape(file), ...words].join(' ')
}

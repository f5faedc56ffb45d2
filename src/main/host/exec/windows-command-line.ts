/** Quotes one argument for the command line of a Windows program. */
function quoteWindowsArg(text: string): string {
  if (text !== '' && !/[ \t\n\v"]/.test(text)) return text
  return `"${text.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

/** The arguments with which cmd.exe runs a line. */
export const shellLineArgs = (line: string): string[] => ['/d', '/s', '/c', line]

/** Whether cmd.exe runs the last of these arguments as a line, which follows its own quoting rules. */
export function isShellLine(args: string[]): boolean {
  return args.length === 4 && args[2] === '/c'
}

/** Joins the arguments into one command line. */
export function windowsCommandLine(args: string[]): string {
  return isShellLine(args) ? `${args.slice(0, -1).join(' ')} "${args.at(-1)}"` : args.map(quoteWindowsArg).join(' ')
}

/**
 * A cmd.exe line that runs a batch file, which passes its arguments to the real program. Cmd.exe and the batch file
 * both parse the arguments, so special characters are escaped twice. Line breaks can't be passed.
 */
export function batchFileLine(file: string, args: string[]): string {
  const escape = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&')
  const words = args.map(arg => escape(escape(quoteWindowsArg(arg.replace(/\r?\n/g, ' ')))))
  return [/^[\w:\\.-]+$/.test(file) ? file : `"${file}"`, ...words].join(' ')
}

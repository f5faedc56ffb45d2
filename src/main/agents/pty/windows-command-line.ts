/** Quotes one argument for the command line of a Windows program. */
export function quoteWindowsArg(text: string): string {
  if (text !== '' && !/[ \t\n\v"]/.test(text)) return text
  return `"${text.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

/** Joins the arguments into one command line. The line after cmd.exe's `/d /s /c` follows its own quoting rules. */
export function windowsCommandLine(args: string[]): string {
  const isShellLine = args.at(-2) === '/c'
  return args
    .map((arg, index) => (isShellLine && index === args.length - 1 ? `"${arg}"` : quoteWindowsArg(arg)))
    .join(' ')
}

/** One argument as a Windows program takes its command line apart. */
export function quoteWindowsArg(text: string): string {
  if (text !== '' && !/[ \t\n\v"]/.test(text)) return text
  return `"${text.replace(/(\\*)"/g, '$1$1\\"').replace(/\\+$/, '$&$&')}"`
}

/** The arguments as one text. What cmd.exe is to run (`/d /s /c LINE`) it takes apart by rules of its own. */
export function windowsCommandLine(args: string[]): string {
  const isShellLine = args.at(-2) === '/c'
  return args
    .map((arg, index) => (isShellLine && index === args.length - 1 ? `"${arg}"` : quoteWindowsArg(arg)))
    .join(' ')
}

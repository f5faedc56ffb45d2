import type { ITerminalProvider } from '../terminals/index.ts'

interface Options {
  /** Ends the shell after the script. */
  exit: boolean
  syntax: ITerminalProvider['shellSyntax']
}

/** Behind a comment, a "&", a "!" or a line of its own, "; exit" would be overlooked or refused. */
const TAKES_NO_MORE = /(^|\s)#.*$|[&;!]\s*$|\n\s*$|<</

/** What somebody would type to run the script. */
export function typedLine(text: string, { exit, syntax }: Options): string {
  const script = withoutTabs(text)
  // Windows knows the end of a line only as the key that makes it.
  if (syntax === 'cmd') return `${script}${exit ? ' & exit' : ''}\n`.replaceAll(/\r?\n/g, '\r')
  if (!exit) return `${script}\n`
  return TAKES_NO_MORE.test(script) ? `{ ${script}\n}; exit\n` : `${script}; exit\n`
}

/** Shells answer the tab key with what the line could go on with, and swallow what follows as the reply to that. */
function withoutTabs(script: string): string {
  // Those that "<<-" overlooks before a line would be text as blanks.
  const text = script.includes('<<-') ? script.replaceAll(/^\t+/gm, '') : script
  return text.replaceAll('\t', ' ')
}

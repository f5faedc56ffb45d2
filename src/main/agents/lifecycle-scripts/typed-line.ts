import type { ITerminalProvider } from '../terminals/index.ts'

interface Options {
  /** Ends the shell after the script. */
  exit: boolean
  syntax: ITerminalProvider['shellSyntax']
}

/** After a comment, "&", "!", a line break or a here-document, "; exit" would be ignored or a syntax error. */
const TAKES_NO_MORE = /(^|\s)#.*$|[&;!]\s*$|\n\s*$|<</

/** The text to type into a shell to run the script. */
export function typedLine(text: string, { exit, syntax }: Options): string {
  const script = withoutTabs(text)
  // In a Windows terminal only a carriage return, the Enter key, ends a line.
  if (syntax === 'cmd') return `${script}${exit ? ' & exit' : ''}\n`.replaceAll(/\r?\n/g, '\r')
  if (!exit) return `${script}\n`
  return TAKES_NO_MORE.test(script) ? `{ ${script}\n}; exit\n` : `${script}; exit\n`
}

/** Removes tabs: a shell takes them as requests for completion, and may take the next characters as the answer. */
function withoutTabs(script: string): string {
  // "<<-" ignores tabs at the start of a line, but not the spaces that would replace them.
  const text = script.includes('<<-') ? script.replaceAll(/^\t+/gm, '') : script
  return text.replaceAll('\t', ' ')
}

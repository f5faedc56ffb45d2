/** Behind a comment, a "&" or a line of its own, "; exit" would be overlooked or refused. */
const TAKES_NO_MORE = /(^|\s)#.*$|[&;]\s*$|\n\s*$|<</

/** What somebody would type to run the script. */
export function typedLine(script: string, { exit }: { exit: boolean }): string {
  if (!exit) return `${script}\n`
  return TAKES_NO_MORE.test(script) ? `{ ${script}\n}; exit\n` : `${script}; exit\n`
}

/** Replaces a part of a text. */
export interface TextEdit {
  start: number
  end: number
  text: string
}

/** The edits must not overlap. What is inserted where a removed part begins comes before it. */
export function applyEdits(text: string, edits: TextEdit[]): string {
  let done = 0
  const parts: string[] = []
  for (const edit of edits.toSorted((a, b) => a.start - b.start || a.end - b.end)) {
    parts.push(text.slice(done, edit.start), edit.text)
    done = edit.end
  }
  // One flat string, which the parser reads much faster than a joined one.
  return [...parts, text.slice(done)].join('')
}

/** Where the string that begins at `start` ends. `quote` begins and ends it, and can be several characters long. */
export function endOfString(text: string, start: number, quote = '"'): number {
  let end = text.indexOf(quote, start + quote.length)
  while (end !== -1 && !quote.startsWith("'") && isEscaped(text, end)) end = text.indexOf(quote, end + 1)
  if (end === -1) throw new Error('A string does not end')
  return end + quote.length
}

function isEscaped(text: string, at: number): boolean {
  let first = at
  while (text[first - 1] === '\\') first--
  return (at - first) % 2 === 1
}

export function lineBreakOf(text: string): string {
  return text.includes('\r\n') ? '\r\n' : '\n'
}

/** The blanks with which the line of this offset begins. */
export function indentationAt(text: string, offset: number): string {
  const lineStart = text.lastIndexOf('\n', offset - 1) + 1
  return /^[ \t]*/.exec(text.slice(lineStart, offset))![0]
}

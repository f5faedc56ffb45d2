import type { IBuffer, IBufferLine } from '@xterm/xterm'

/** A line of output in lower case, which can be wrapped over several rows. */
export interface LogicalLine {
  text: string
  /** The index in `text` at which each row starts. */
  segments: { row: number; startIndex: number }[]
}

/**
 * The position of a match. `row` is counted from the oldest row in the buffer; `col` and `length` are in characters.
 */
export interface TerminalSearchMatch {
  row: number
  col: number
  length: number
}

/**
 * Yields after each row, so that the caller can pause. `removed` tells how many rows the terminal has removed from the
 * start of the buffer meanwhile. They still count in the result.
 */
export function* buildLogicalLines(buffer: IBuffer, removed: () => number): Generator<undefined, LogicalLine[]> {
  const lines: LogicalLine[] = []
  for (let row = 0; row - removed() < buffer.length; row++) {
    const line = buffer.getLine(row - removed())
    if (!line) continue
    let current = lines.at(-1)
    if (!current || !line.isWrapped) lines.push((current = { text: '', segments: [] }))
    current.segments.push({ row, startIndex: current.text.length })
    current.text += lowerCase(textOf(line, buffer.getLine(row - removed() + 1)))
    yield
  }
  return lines
}

/** A few characters consist of more code units in lower case. These stay as they are, or all positions would move. */
function lowerCase(text: string): string {
  const lower = text.toLocaleLowerCase()
  return lower.length === text.length ? lower : text
}

/**
 * A wide character that does not fit into a row is moved to the next one. This leaves an empty cell that is not part of
 * the text.
 */
function endsWithGap(line: IBufferLine, next: IBufferLine | undefined): boolean {
  return next?.isWrapped === true && next.getCell(0)?.getWidth() === 2 && line.getCell(line.length - 1)?.getCode() === 0
}

function textOf(line: IBufferLine, next: IBufferLine | undefined): string {
  return line.translateToString(false, 0, endsWithGap(line, next) ? line.length - 1 : line.length)
}

/** Returns all matches in order, ignoring case. Yields after each line and each match, so that the caller can pause. */
export function* collectTerminalSearchMatches(
  lines: LogicalLine[],
  query: string,
): Generator<undefined, TerminalSearchMatch[]> {
  const matches: TerminalSearchMatch[] = []
  const wanted = query.toLocaleLowerCase()
  if (wanted === '') return matches
  for (const { text, segments } of lines) {
    let segment = 0
    for (let at = text.indexOf(wanted); at !== -1; at = text.indexOf(wanted, at + wanted.length)) {
      while (segment + 1 < segments.length && segments[segment + 1]!.startIndex <= at) segment++
      const { row, startIndex } = segments[segment]!
      matches.push({ row, col: at - startIndex, length: query.length })
      yield
    }
    yield
  }
  return matches
}

const compareMatchPosition = (a: TerminalSearchMatch, b: TerminalSearchMatch) =>
  a.row - b.row || a.col - b.col || a.length - b.length

/**
 * Returns the index of the next match, wrapping around at both ends. If new output has moved the current match, it
 * continues from the old position.
 */
export function getNextTerminalSearchIndex(
  matches: TerminalSearchMatch[],
  current: TerminalSearchMatch | undefined,
  direction: 'next' | 'prev',
): number {
  const isNext = direction === 'next'
  const index = isNext
    ? matches.findIndex(match => !current || compareMatchPosition(match, current) > 0)
    : matches.findLastIndex(match => !current || compareMatchPosition(match, current) < 0)
  if (index !== -1) return index
  return isNext ? Math.min(0, matches.length - 1) : matches.length - 1
}

/** Converts a match to cells. A character can take two cells, or consist of several code units. */
export function cellsOf(
  buffer: IBuffer,
  { row, col, length }: TerminalSearchMatch,
): { column: number; length: number } {
  let column = col
  let covered = 0
  let index = 0
  for (let line = buffer.getLine(row); line && index < col + length; line = buffer.getLine(row)) {
    const next = buffer.getLine(++row)
    for (let cell = 0; cell < line.length && index < col + length;) {
      const current = line.getCell(cell)
      const width = current?.getWidth() || 1
      const isGap = cell === line.length - 1 && endsWithGap(line, next)
      if (index === col && covered === 0) column = cell
      if (index >= col) covered += width
      if (!isGap) index += current?.getChars().length || 1
      cell += width
    }
  }
  return { column, length: covered }
}

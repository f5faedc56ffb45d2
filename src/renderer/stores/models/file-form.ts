import { findLineChanges } from './line-changes.ts'

const BYTE_ORDER_MARK = '\uFEFF'

/** Converts a file's text for the editor: without a byte-order mark, and with "\n" as line ending. */
export function toEditorText(fileText: string): string {
  const text = fileText.startsWith(BYTE_ORDER_MARK) ? fileText.slice(1) : fileText
  return text.includes('\r') ? text.replace(/\r\n?/g, '\n') : text
}

/**
 * Converts the editor's text back to the format of the file. If the file has mixed line endings, unchanged lines keep
 * theirs.
 */
export function toFileText(text: string, fileText: string): string {
  const mark = fileText.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  if (!fileText.includes('\r')) return mark + text
  const ends = fileText.match(/\r\n?|\n/g) ?? []
  const usual = mostFrequent(ends)
  if (ends.every(end => end === usual)) return mark + text.replaceAll('\n', usual)

  const lines = text.split('\n')
  let result = mark
  let line = 0
  const add = (count: number, end: (index: number) => string | undefined) => {
    for (let i = 0; i < count; i++, line++) {
      result += lines[line]
      if (line < lines.length - 1) result += end(i) ?? usual
    }
  }
  let kept = 0
  for (const change of findLineChanges(toEditorText(fileText).split('\n'), lines)) {
    add(change.newStart - line, i => ends[kept + i])
    // Changed lines keep the line ending of the line they replace.
    add(change.newEnd - change.newStart, i => (change.start + i < change.end ? ends[change.start + i] : undefined))
    kept = change.end
  }
  add(lines.length - line, i => ends[kept + i])
  return result
}

function mostFrequent(ends: readonly string[]): string {
  const counts = new Map<string, number>()
  for (const end of ends) counts.set(end, (counts.get(end) ?? 0) + 1)
  return [...counts].toSorted(([, a], [, b]) => b - a)[0]?.[0] ?? '\n'
}

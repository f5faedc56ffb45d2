import { findItems, type JsonItem, type JsonItems, nextToken } from './json-items.ts'
import { indentationAt, lineBreakOf, type TextEdit } from './text-edits.ts'
import { has, isJsonObject, isSameValue, type JsonObject } from './values.ts'

/** Returns the edits that give the text of an object another value. `old` is the present one. */
export function editJson(text: string, old: JsonObject, value: JsonObject): TextEdit[] {
  const editor = new JsonEditor(text)
  editor.changeObject(nextToken(text, 0).at, old, value)
  return editor.edits
}

class JsonEditor {
  readonly edits: TextEdit[] = []
  readonly #text: string
  readonly #lineBreak: string
  readonly #indent: string
  /** Nothing in such a text has a line of its own. */
  readonly #isOneLine: boolean

  constructor(text: string) {
    this.#text = text
    this.#lineBreak = lineBreakOf(text)
    this.#indent = /\n([ \t]+)/.exec(text)?.[1] ?? '  '
    const content = text.trim()
    this.#isOneLine = !content.includes('\n') && !/^\{\s*\}$/.test(content)
  }

  changeObject(open: number, old: JsonObject, value: JsonObject): void {
    const found = findItems(this.#text, open)
    // If a key is given twice, the last one counts.
    const members = new Map(found.items.map(item => [item.key!, item]))
    for (const [key, item] of members) if (has(value, key)) this.#changeValue(item, old[key], value[key])
    const removed = found.items.filter(({ key }) => has(old, key!) && !has(value, key!))
    const added = Object.keys(value).filter(key => has(value, key) && !members.has(key))
    this.#changeItems(open, found, removed, space =>
      added.map(key => `${JSON.stringify(key)}:${this.#isOneLine ? '' : ' '}${this.#print(value[key], space)}`),
    )
  }

  #changeValue(item: JsonItem, old: unknown, value: unknown): void {
    if (isSameValue(old, value)) return
    if (isJsonObject(old) && isJsonObject(value)) this.changeObject(item.value, old, value)
    else if (Array.isArray(old) && Array.isArray(value)) this.#changeArray(item.value, old, value)
    else {
      const space = this.#isOneLine ? '' : this.#lineBreak + indentationAt(this.#text, item.value)
      this.edits.push({ start: item.value, end: item.end, text: this.#print(value, space) })
    }
  }

  #changeArray(open: number, old: unknown[], value: unknown[]): void {
    const found = findItems(this.#text, open)
    let kept = 0
    const removed = found.items.filter((_, i) => {
      const isKept = kept < value.length && isSameValue(old[i], value[kept])
      if (isKept) kept++
      return !isKept
    })
    this.#changeItems(open, found, removed, space => value.slice(kept).map(item => this.#print(item, space)))
  }

  /** Removes items, and adds others at the end, in the layout of the last one. */
  #changeItems(open: number, found: JsonItems, removed: JsonItem[], printAdded: (space: string) => string[]): void {
    const { items, blank, close } = found
    const isRemoved = new Set(removed)
    const last = items.findLast(item => !isRemoved.has(item))
    const { space, closing } = this.#layout(open, found, last)
    const added = printAdded(space)
    const hasFinalComma = items.at(-1)?.comma !== undefined

    for (const [i, item] of items.entries()) if (isRemoved.has(item)) this.#remove(item, isRemoved.has(items[i + 1]!))
    if (last) {
      const needsComma = hasFinalComma || added.length > 0
      if (needsComma && last.comma === undefined) this.edits.push({ start: last.end, end: last.end, text: ',' })
      if (!needsComma && last.comma !== undefined) this.#cut(last.comma, last.comma + 1)
    }
    if (added.length > 0) {
      const text = added.map(item => space + item).join(',') + (hasFinalComma ? ',' : '')
      this.edits.push({ start: blank, end: blank, text: text + closing })
    } else if (removed.length > 0 && !last && !found.hasComments) this.#cut(blank, close)
  }

  /** The blanks before each new item, and those that are missing before the closing bracket. */
  #layout(open: number, { items, blank, close, hasLineComments }: JsonItems, last = items.at(-1)) {
    const space = last ? this.#text.slice(last.blank, last.start) : ''
    // New items must not become a part of a comment.
    const needsLine = last ? hasLineComments : !this.#isOneLine
    if (!needsLine || space.includes('\n')) return { space, closing: '' }
    const outer = this.#lineBreak + indentationAt(this.#text, open)
    const isClosed = this.#text.slice(blank, close).includes('\n')
    return { space: outer + this.#indent, closing: isClosed ? '' : outer }
  }

  #remove(item: JsonItem, isNextRemoved: boolean): void {
    const end = item.comma === undefined ? item.end : item.comma + 1
    // What follows on this line must not become a part of the comment before.
    const isLineEnd = !isNextRemoved && /^[ \t]*[\r\n]/.test(this.#text.slice(end, end + 100))
    const keepsLine = item.isAfterLineComment && !isLineEnd
    this.#cut(keepsLine ? item.start : item.blank, item.end)
    if (item.comma !== undefined) this.#cut(item.comma, end)
  }

  #cut(start: number, end: number): void {
    this.edits.push({ start, end, text: '' })
  }

  /** On several lines only if the blanks before it contain a line break. */
  #print(value: unknown, space: string): string {
    if (!space.includes('\n')) return JSON.stringify(value)
    const indentation = space.slice(space.lastIndexOf('\n') + 1)
    return JSON.stringify(value, null, this.#indent).replaceAll('\n', this.#lineBreak + indentation)
  }
}

import { endOfString } from './text-edits.ts'

/** An item of an array, or a member of an object with its key. */
export interface JsonItem {
  key?: string
  /** Where the blanks before the item begin. */
  blank: number
  isAfterLineComment: boolean
  start: number
  /** Where the value begins. */
  value: number
  end: number
  /** The offset of the comma that follows. */
  comma?: number
}

export interface JsonItems {
  items: JsonItem[]
  /** The offset of the closing bracket. */
  close: number
  /** Where the blanks before the closing bracket begin. */
  blank: number
  /** Whether there are comments between the items. */
  hasComments: boolean
  /** Whether one of them ends with its line. */
  hasLineComments: boolean
}

/**
 * Finds the items of the object or array that begins at `open`, in valid JSON that may have comments. Skips what is in
 * the items, which takes a small part of the time of a parser.
 */
export function findItems(text: string, open: number): JsonItems {
  const items: JsonItem[] = []
  let hasComments = false
  let hasLineComments = false
  for (let from = open + 1; ;) {
    const { at: start, blank, isAfterLineComment } = nextToken(text, from)
    hasComments ||= blank > from
    hasLineComments ||= isAfterLineComment
    const first = text[start]
    if (first === '}' || first === ']') return { items, close: start, blank, hasComments, hasLineComments }
    if (first === ',') {
      items.at(-1)!.comma = start
      from = start + 1
      continue
    }
    let key: string | undefined
    let value = start
    if (text[open] === '{') {
      const keyEnd = endOfString(text, start)
      key = JSON.parse(text.slice(start, keyEnd)) as string
      value = nextToken(text, nextToken(text, keyEnd).at + 1).at
    }
    from = endOfValue(text, value)
    items.push({ key, blank, isAfterLineComment, start, value, end: from })
  }
}

interface Token {
  at: number
  /** Where the blanks right before the token begin. */
  blank: number
  isAfterLineComment: boolean
}

/** The first character that belongs neither to blanks nor to a comment. */
export function nextToken(text: string, from: number): Token {
  let blank = from
  let isAfterLineComment = false
  for (;;) {
    const at = find(text, /\S/g, blank)
    if (at === text.length) throw new Error('The text ends too early')
    if (text[at] !== '/') return { at, blank, isAfterLineComment }
    isAfterLineComment = text[at + 1] === '/'
    blank = endOfComment(text, at)
  }
}

function endOfComment(text: string, start: number): number {
  return text[start + 1] === '/' ? find(text, /[\r\n]/g, start) : text.indexOf('*/', start + 2) + 2
}

function endOfValue(text: string, start: number): number {
  if (text[start] === '"') return endOfString(text, start)
  if (text[start] !== '{' && text[start] !== '[') return find(text, /[\s,\]}/]/g, start)
  const marks = /["{}[\]/]/g
  marks.lastIndex = start
  for (let depth = 0; marks.test(text);) {
    const at = marks.lastIndex - 1
    const mark = text[at]
    if (mark === '"') marks.lastIndex = endOfString(text, at)
    else if (mark === '/') marks.lastIndex = endOfComment(text, at)
    else if (mark === '{' || mark === '[') depth++
    else if (--depth === 0) return at + 1
  }
  throw new Error('A value does not end')
}

/** Where the pattern, which needs the flag "g", matches next. */
function find(text: string, pattern: RegExp, from: number): number {
  pattern.lastIndex = from
  return pattern.exec(text)?.index ?? text.length
}

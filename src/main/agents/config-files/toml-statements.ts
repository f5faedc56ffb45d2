import { parse } from 'smol-toml'

import { endOfString } from './text-edits.ts'
import { isJsonObject } from './values.ts'

/** A header such as `[table]`, or what sets a key. */
export interface TomlStatement {
  kind: 'table' | 'tables' | 'value'
  /** The keys that lead from the top of the document to what this statement is about. */
  path: string[]
  /** The path of the last header, or of this one. */
  table: string[]
  start: number
  /** The end of its last line, without the line break. */
  end: number
  /** Where the value begins and ends. Only for the kind "value". */
  valueStart: number
  valueEnd: number
}

/** Lists the statements of valid TOML in their order. */
export function findStatements(text: string): TomlStatement[] {
  const statements: TomlStatement[] = []
  let table: string[] = []
  for (let start = nextStatement(text, 0); start < text.length;) {
    const kind = text[start] !== '[' ? 'value' : text[start + 1] === '[' ? 'tables' : 'table'
    const keyStart = start + { value: 0, table: 1, tables: 2 }[kind]
    const keyEnd = findMark(text, keyStart, kind === 'value' ? '=' : ']')
    const key = readKey(text.slice(keyStart, keyEnd))
    if (kind !== 'value') table = key
    const path = kind === 'value' ? [...table, ...key] : key

    const afterKey = keyEnd + (kind === 'tables' ? 2 : 1)
    const commentStart = findMark(text, afterKey, '#\n')
    const rest = text.slice(afterKey, commentStart)
    const valueStart = commentStart - rest.trimStart().length
    const valueEnd = afterKey + rest.trimEnd().length
    const lineEnd = indexOfOrEnd(text, '\n', commentStart)
    const end = text[lineEnd - 1] === '\r' ? lineEnd - 1 : lineEnd
    statements.push({ kind, path, table, start, end, valueStart, valueEnd })
    start = nextStatement(text, lineEnd)
  }
  return statements
}

function indexOfOrEnd(text: string, wanted: string, from: number): number {
  const index = text.indexOf(wanted, from)
  return index === -1 ? text.length : index
}

function nextStatement(text: string, from: number): number {
  const blanks = /\s*(?:#[^\n]*\s*)*/y
  blanks.lastIndex = from
  blanks.exec(text)
  return blanks.lastIndex
}

/** The next of these characters that is outside of strings, comments and brackets. */
function findMark(text: string, from: number, wanted: string): number {
  const marks = /["'#\n[\]{}=]/g
  marks.lastIndex = from
  for (let depth = 0; marks.test(text);) {
    const at = marks.lastIndex - 1
    const mark = text[at]!
    if (depth === 0 && wanted.includes(mark)) return at
    if (mark === '"' || mark === "'") marks.lastIndex = endOfTomlString(text, at, mark)
    else if (mark === '#') marks.lastIndex = indexOfOrEnd(text, '\n', at)
    else if (mark === '[' || mark === '{') depth++
    else if (mark === ']' || mark === '}') depth--
  }
  return text.length
}

function endOfTomlString(text: string, start: number, quote: string): number {
  const long = quote.repeat(3)
  if (!text.startsWith(long, start)) return endOfString(text, start, quote)
  let end = endOfString(text, start, long)
  // Such a string may itself end with quotes.
  while (text[end] === quote) end++
  return end
}

/** The parts of a key such as `a."b.c"`. */
function readKey(key: string): string[] {
  const path: string[] = []
  for (let rest: unknown = parse(`${key.trim()} = 0`); isJsonObject(rest); rest = rest[path.at(-1)!]) {
    path.push(Object.keys(rest)[0]!)
  }
  return path
}

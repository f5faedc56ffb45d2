import { stringify } from 'smol-toml'

import { indentationAt, lineBreakOf, type TextEdit } from './text-edits.ts'
import { findStatements, type TomlStatement } from './toml-statements.ts'
import { has, isJsonObject, isSameValue, type JsonObject } from './values.ts'

/** Whole numbers are read as `bigint`, so a `number` always had a decimal point. */
const PRINTING = { numbersAsFloat: true }

/**
 * Returns the edits that give a TOML text another value. `old` is the present one. The result can be invalid where
 * tables are written in unusual ways.
 */
export function editToml(text: string, old: JsonObject, value: JsonObject): TextEdit[] {
  const editor = new TomlEditor(text)
  editor.changeTable([], old, value)
  // Lines that join the last table come before new tables.
  return [...editor.edits, ...editor.newTables]
}

class TomlEditor {
  readonly edits: TextEdit[] = []
  readonly newTables: TextEdit[] = []
  readonly #text: string
  readonly #lineBreak: string
  readonly #statements: TomlStatement[]

  constructor(text: string) {
    this.#text = text
    this.#lineBreak = lineBreakOf(text)
    this.#statements = findStatements(text)
  }

  changeTable(path: string[], old: JsonObject, value: JsonObject): void {
    for (const key of new Set([...Object.keys(old), ...Object.keys(value)])) {
      if (isSameValue(old[key], value[key])) continue
      const inner = [...path, key]
      if (!has(value, key)) this.#remove(inner)
      else if (!has(old, key)) this.#add(inner, value[key])
      else this.#replace(inner, old[key], value[key])
    }
  }

  #replace(path: string[], old: unknown, value: unknown): void {
    const statement = this.#statements.find(each => each.kind === 'value' && isSameValue(each.path, path))
    if (statement) {
      this.edits.push({ start: statement.valueStart, end: statement.valueEnd, text: printInline(value) })
    } else if (isJsonObject(old) && isJsonObject(value)) this.changeTable(path, old, value)
    else {
      this.#remove(path)
      this.#add(path, value)
    }
  }

  #add(path: string[], value: unknown): void {
    const key = path.at(-1)!
    const before = isJsonObject(value) ? undefined : this.#lastLineOf(path.slice(0, -1))
    if (before) {
      const indentation = before.kind === 'value' ? indentationAt(this.#text, before.start) : ''
      this.#insert(before.end, this.#lineBreak + indentation + printLine(key, value))
    } else if (path.length === 1 && !isJsonObject(value)) {
      // Keys without a table come before all tables, but after "#:" lines, which tell editors how to read the file.
      const [{ length }] = /^\uFEFF?(?:#:.*\n)*/.exec(this.#text)!
      this.#insert(length, printLine(key, value) + this.#lineBreak)
    } else {
      const document = path.reduceRight<unknown>((inner, each) => ({ [each]: inner }), value)
      const lines = stringify(document, PRINTING).trimEnd().replaceAll('\n', this.#lineBreak)
      const end = this.#text.trimEnd().length
      this.newTables.push({ start: end, end, text: this.#lineBreak.repeat(2) + lines })
    }
  }

  #insert(at: number, text: string): void {
    this.edits.push({ start: at, end: at, text })
  }

  /** The last line of the table itself, or undefined if it has none. */
  #lastLineOf(table: string[]): TomlStatement | undefined {
    return this.#statements.findLast(each => each.kind !== 'tables' && isSameValue(each.table, table))
  }

  #remove(path: string[]): void {
    const isInside = (each: string[]) => isSameValue(each.slice(0, path.length), path)
    for (const [i, statement] of this.#statements.entries()) {
      if (!isInside(statement.path)) continue
      const { kind, table, end } = statement
      // Comments between the lines of a removed table go with it.
      const isLineOfRemoved = kind === 'value' && isInside(table)
      const start = isLineOfRemoved ? this.#statements[i - 1]!.end : this.#endBefore(statement)
      this.edits.push({ start, end, text: '' })
    }
  }

  /** The end of the line before, or for a table also before the empty line that separates it. */
  #endBefore({ kind, start }: TomlStatement): number {
    const lineBreaks = kind === 'value' ? /(?:\r?\n)?[ \t]*$/ : /(?:\r?\n[ \t]*){0,2}$/
    const from = Math.max(0, start - 1000)
    return from + this.#text.slice(from, start).search(lineBreaks)
  }
}

function printLine(key: string, value: unknown): string {
  return stringify({ [key]: false }).replace(/false\n$/, () => printInline(value))
}

/** Prints a value as it may stand behind a key, also if it is a table. */
function printInline(value: unknown): string {
  // Tables are always on one line if they are inside of two arrays.
  return stringify({ v: [[value]] }, PRINTING).slice('v = [ [ '.length, -' ] ]\n'.length)
}

import { parse as parseJsonWithComments, type ParseError } from 'jsonc-parser'
import { parse as parseToml, stringify as stringifyToml } from 'smol-toml'

import { editJson } from './json-edits.ts'
import { applyEdits } from './text-edits.ts'
import { editToml } from './toml-edits.ts'
import { isJsonObject, isSameValue, type JsonObject } from './values.ts'

/** Agents differ in whether they allow comments and final commas in JSON ("jsonc"). */
export type ConfigSyntax = 'json' | 'jsonc' | 'toml'

/**
 * The text of a configuration file that belongs to the person. To change it, pass a copy of `value` with other members
 * to `withValue`. Only these members change in the text: comments, layout and numbers of all others stay.
 */
export class ConfigText {
  /** Must not be modified. Empty for a blank text. TOML's whole numbers are of the type `bigint`. */
  readonly value: JsonObject
  readonly #text: string
  readonly #syntax: ConfigSyntax

  /** Throws for a text that is not valid, and a `TypeError` for JSON that is not an object. */
  constructor(text: string, syntax: ConfigSyntax) {
    this.#text = text
    this.#syntax = syntax
    this.value = read(text, syntax)
  }

  /** Returns the text with another value. Throws if that is impossible without a change of anything else. */
  withValue(value: JsonObject): string {
    if (isSameValue(this.value, value)) return this.#text
    if (this.#text.trim() === '') return print(value, this.#syntax)
    const edit = this.#syntax === 'toml' ? editToml : editJson
    const edited = applyEdits(this.#text, edit(this.#text, this.value, value))
    // The lines that separated a removed beginning from the rest.
    const text = /^\s/.test(this.#text) ? edited : edited.replace(/^[\r\n]+/, '')
    if (!isSame(read(text, this.#syntax), value, this.#syntax)) throw new Error('The text cannot be changed safely')
    return text
  }
}

function isSame(a: JsonObject, b: JsonObject, syntax: ConfigSyntax): boolean {
  return syntax === 'toml' ? isSameValue(withoutEmptyTables(a), withoutEmptyTables(b)) : isSameValue(a, b)
}

/** In TOML, a table such as `a` in `[a.b]` goes with its last member if it has no line of its own. */
function withoutEmptyTables(table: JsonObject): JsonObject {
  const members = Object.entries(table).map(([key, value]) => {
    const inner = isJsonObject(value) ? withoutEmptyTables(value) : value
    return [key, isJsonObject(inner) && Object.keys(inner).length === 0 ? undefined : inner]
  })
  return Object.fromEntries(members.filter(([, value]) => value !== undefined))
}

function print(value: JsonObject, syntax: ConfigSyntax): string {
  return syntax === 'toml' ? stringifyToml(value, { numbersAsFloat: true }) : `${JSON.stringify(value, null, 2)}\n`
}

function read(text: string, syntax: ConfigSyntax): JsonObject {
  if (text.trim() === '') return {}
  if (syntax === 'toml') return parseToml(text, { integersAsBigInt: true })
  const value = readJson(text, syntax === 'jsonc')
  if (!isJsonObject(value)) throw new TypeError('The text is not a JSON object')
  return value
}

function readJson(text: string, allowsComments: boolean): unknown {
  try {
    // Ten times as fast as the other parser, which matters for files of several megabytes.
    return JSON.parse(text)
  } catch {
    const errors: ParseError[] = []
    const value: unknown = allowsComments && parseJsonWithComments(text, errors, { allowTrailingComma: true })
    // The error of `JSON.parse` quotes the text, which can contain keys.
    if (!allowsComments || errors.length > 0) throw new Error('The text is not valid JSON')
    return value
  }
}

import { isDeepStrictEqual } from 'node:util'

import { type Edit, findNodeAtLocation, format, getNodeValue, modify, type ParseError, parseTree } from 'jsonc-parser'
import { parse as parseToml, stringify as stringifyToml, type TomlTable } from 'smol-toml'

import { isJsonObject } from '../../agents/config-files/index.ts'

/** A server as an agent writes it. */
export type Entry = Record<string, unknown>

/** How a file lists servers: under one key at its top. */
export interface ServersFormat {
  isToml: boolean
  key: string
}

/** Returns the servers by name. Throws when the text cannot be changed safely. */
export function readServers(text: string, { isToml, key }: ServersFormat): Map<string, unknown> {
  if (text.trim() === '') return new Map()
  const servers = isToml ? ownValue(readToml(text), key) : readJsonValue(text, key)
  if (servers === undefined) return new Map()
  if (!isJsonObject(servers)) throw new Error(`"${key}" does not contain a list of servers`)
  return new Map(Object.entries(servers))
}

/** Returns the text with other servers. An undefined entry removes the server, and all that is not named stays. */
export function changeServers(text: string, { isToml, key }: ServersFormat, changes: Map<string, unknown>): string {
  const old = readServers(text, { isToml, key })
  const real = [...changes].filter(([name, entry]) => !isDeepStrictEqual(old.get(name), entry))
  if (real.length === 0) return text
  if (isToml) {
    for (const [name, entry] of real) {
      if (entry === undefined) old.delete(name)
      else old.set(name, entry)
    }
    return stringifyToml({ ...readToml(text), [key]: Object.fromEntries(old) }, { numbersAsFloat: true })
  }
  const changed = real.reduce(
    // Without options the value is inserted as it is, and the whole text is formatted once afterwards.
    (json, [name, entry]) => applyEdits(json, modify(json, [key, name], entry, {})),
    text.trim() === '' ? '{}' : text,
  )
  return applyEdits(changed, format(changed, undefined, { insertSpaces: true, tabSize: 2 }))
}

function readToml(text: string): TomlTable {
  return parseToml(text, { integersAsBigInt: true })
}

function ownValue(table: TomlTable, key: string): unknown {
  return Object.hasOwn(table, key) ? table[key] : undefined
}

/** Many agents allow comments in their files. */
function readJsonValue(text: string, key: string): unknown {
  const errors: ParseError[] = []
  const root = parseTree(text, errors, { allowTrailingComma: true })
  if (errors.length > 0 || !root) throw new Error('The text is not valid JSON')
  if (root.type !== 'object') throw new Error('The text is not a JSON object')
  const value = findNodeAtLocation(root, [key])
  return value && getNodeValue(value)
}

/** `applyEdits` of the library copies the whole text for each edit, which takes minutes for a long line. */
function applyEdits(text: string, edits: Edit[]): string {
  let end = 0
  const parts: string[] = []
  for (const { offset, length, content } of edits) {
    parts.push(text.slice(end, offset), content)
    end = offset + length
  }
  return parts.join('') + text.slice(end)
}

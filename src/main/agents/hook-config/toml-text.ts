import { isDeepStrictEqual } from 'node:util'

import { parse, stringify, type TomlTable } from 'smol-toml'

/**
 * Sets a top-level key of a TOML text and leaves the rest as it is. Another value that the key had is kept as a comment
 * if `isWorthKeeping` returns true.
 */
export function setTomlValue(
  text: string,
  key: string,
  value: string[],
  isWorthKeeping: (old: string) => boolean,
): string {
  const table = read(text)
  if (isDeepStrictEqual(table[key], value)) return text
  const lineBreak = text.includes('\r\n') ? '\r\n' : '\n'
  const [start, end] = Object.hasOwn(table, key) ? findStatement(text, key) : findTop(text)
  const old = text.slice(start, end)
  const comment = old && isWorthKeeping(old) ? `# ${old.trimEnd().replaceAll('\n', '\n# ')}${lineBreak}` : ''
  const statement = stringify({ [key]: value }).trimEnd() + lineBreak
  const updated = text.slice(0, start) + comment + statement + text.slice(end)
  table[key] = value
  if (!isDeepStrictEqual(read(updated), table)) throw new Error(`Cannot change ${key}`)
  return updated
}

function read(text: string): TomlTable {
  return parse(text, { integersAsBigInt: 'asNeeded' })
}

/** Where a new top-level key goes: before all tables, but after a byte order mark and "#:" lines for editors. */
function findTop(text: string): [start: number, end: number] {
  const { length } = /^\uFEFF?(#:.*\n)*/.exec(text)![0]
  return [length, length]
}

/** How many characters may be parsed in the search below. A stranger's file can have thousands of such lines. */
const MAX_PARSED = 10_000_000

/** The start and end of the lines that set a top-level key. */
function findStatement(text: string, key: string): [start: number, end: number] {
  let parsed = 0
  for (const { index } of text.matchAll(new RegExp(`^[ \\t]*(${key}|"${key}"|'${key}')[ \\t]*=`, 'gm'))) {
    for (let end = index; end < text.length;) {
      end = text.indexOf('\n', end) + 1 || text.length
      parsed += end
      if (parsed > MAX_PARSED) throw new Error(`Cannot find ${key}`)
      const upToHere = tryRead(text.slice(0, end))
      // The text parses only once the statement is complete. The match may also lie inside another statement.
      if (upToHere && Object.hasOwn(upToHere, key)) return [index, end]
      if (upToHere) break
    }
  }
  throw new Error(`Cannot find ${key}`)
}

function tryRead(text: string): TomlTable | undefined {
  try {
    return read(text)
  } catch {
    return undefined
  }
}

import type { DatabaseSync, SQLOutputValue } from 'node:sqlite'

import { errorMessage } from '#shared/error-message.ts'

export type LegacyRow<Column extends string> = Record<Column, SQLOutputValue>

/**
 * Reads these columns of all rows. The schema of older databases is not fixed: a missing table has no rows, and a
 * missing column is null.
 */
export function readLegacyRows<Column extends string>(
  database: DatabaseSync,
  table: string,
  columns: readonly Column[],
): LegacyRow<Column>[] {
  try {
    if (!legacyTableExists(database, table)) return []
    const existing = getLegacyTableColumns(database, table)
    const selected = columns.map(column => `${existing.has(column) ? quoteIdentifier(column) : 'NULL'} AS "${column}"`)
    const rows = database.prepare(`SELECT ${selected.join(', ')} FROM ${quoteIdentifier(table)}`)
    return rows.all() as LegacyRow<Column>[]
  } catch (error) {
    const reason = errorMessage(error)
    throw new Error(`The ${table} in ${database.location()} cannot be read: ${reason}`, { cause: error })
  }
}

function legacyTableExists(database: DatabaseSync, table: string): boolean {
  return database.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?").get(table) !== undefined
}

function getLegacyTableColumns(database: DatabaseSync, table: string): Set<unknown> {
  return new Set(
    database
      .prepare('SELECT name FROM pragma_table_info(?)')
      .all(table)
      .map(({ name }) => name),
  )
}

export function quoteIdentifier(name: string): string {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(name)) throw new Error(`Invalid SQL identifier: ${name}`)
  return `"${name}"`
}

/** The text without white space around it, or undefined if nothing is left. Numbers become texts. */
export function toTrimmedString(value: unknown): string | undefined {
  if (typeof value === 'number' && Number.isFinite(value)) return String(value)
  return typeof value === 'string' ? value.trim() || undefined : undefined
}

/** The number with which the text begins. */
export function toInteger(value: unknown): number | undefined {
  const number = typeof value === 'string' ? Number.parseInt(value, 10) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

/** The stored time as it is, since the database has several formats for times. */
export function toIsoTimestamp(value: unknown, fallback: string): string {
  return toTrimmedString(value) ?? fallback
}

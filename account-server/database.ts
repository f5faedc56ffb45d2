/*
 * Opens the service's SQLite file and brings its tables up to what `TABLES` describes, then offers
 * the small helpers that the rest of the service uses on it. Opening goes in a fixed order: file
 * permissions, journal mode, the caller's check, and last the tables in one transaction. A failure
 * on the way closes the database again.
 */
import { chmodSync, closeSync, existsSync, openSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'

import { columnsOf, makeWebhookToken, TABLES } from './tables.ts'

/**
 * Opens the service's file. Only its owner may read it, because it contains the keys with which others could act for
 * the accounts.
 */
export function openDatabase(file: string, check?: (database: DatabaseSync) => void): DatabaseSync {
  // SQLite gives its other two files the rights of this one, unless they are there already.
  closeSync(openSync(file, 'a', 0o600))
  // The mode given to `openSync` counts only for a new file, so files from earlier starts are
  // corrected here.
  for (const part of ['', '-wal', '-shm']) if (existsSync(file + part)) chmodSync(file + part, 0o600)
  // Waits up to five seconds for another connection's lock before a statement fails.
  const database = new DatabaseSync(file, { timeout: 5000 })
  try {
    database.exec('PRAGMA journal_mode = WAL')
    check?.(database)
    transaction(database, () => createTables(database))
  } catch (error) {
    database.close()
    throw error
  }
  return database
}

/** Commits when `work` returns, and rolls back when it throws. */
export function transaction<T>(database: DatabaseSync, work: () => T): T {
  // Takes the write lock at once, so nobody can write between a read and an insert in `work`.
  // Calls cannot be nested, and `work` must be synchronous: a promise would be committed before it
  // is done.
  database.exec('BEGIN IMMEDIATE')
  try {
    const result = work()
    database.exec('COMMIT')
    return result
  } catch (error) {
    // SQLite ends the transaction itself after some errors. Another `ROLLBACK` would then throw
    // and hide the first error.
    if (database.isTransaction) database.exec('ROLLBACK')
    throw error
  }
}

function createTables(database: DatabaseSync): void {
  database.exec(`
    CREATE TABLE IF NOT EXISTS service_values (name TEXT PRIMARY KEY, value TEXT NOT NULL);
    CREATE TABLE IF NOT EXISTS accounts (id TEXT PRIMARY KEY, name TEXT NOT NULL, name_key TEXT NOT NULL UNIQUE);
    CREATE TABLE IF NOT EXISTS sessions (token_hash TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts);
  `)
  for (const [name, table] of Object.entries(TABLES)) {
    const { column, of } = table.owner
    const owned = of ? `, FOREIGN KEY ("${column}") REFERENCES "${of}" ON DELETE CASCADE` : ''
    // If the owner's column is `id`, the primary key is already that column.
    const key = column === 'id' ? '' : `, "${column}" TEXT NOT NULL`
    database.exec(`CREATE TABLE IF NOT EXISTS "${name}" (id TEXT PRIMARY KEY${key}${owned})`)
    const existing = new Set(
      database
        .prepare('SELECT name FROM pragma_table_info(?)')
        .all(name)
        .map(row => row.name),
    )
    // Adds what an older file lacks. Existing rows have null there, and columns that are no longer
    // described stay.
    for (const [added, kind] of columnsOf(table)) {
      if (existing.has(added)) continue
      database.exec(`ALTER TABLE "${name}" ADD COLUMN "${added}" ${kind === 'boolean' ? 'INTEGER' : 'TEXT'}`)
    }
    if (column !== 'id') database.exec(`CREATE INDEX IF NOT EXISTS "${name}_owner" ON "${name}" ("${column}")`)
    if (table.unique) {
      const columns = table.unique.map(each => `"${each}"`).join(', ')
      database.exec(`CREATE UNIQUE INDEX IF NOT EXISTS "${name}_unique" ON "${name}" (${columns})`)
    }
    if (table.sortedBy) {
      database.exec(`CREATE INDEX IF NOT EXISTS "${name}_sorted" ON "${name}" ("${table.sortedBy}")`)
    }
    if (table.keptDays) {
      // Times are ISO text, so `<` compares them by age. With 30 days, the limit lies
      // 2,592,000,000 ms back.
      const oldest = new Date(Date.now() - table.keptDays * 86_400_000).toISOString()
      database.prepare(`DELETE FROM "${name}" WHERE created_at < ?`).run(oldest)
    }
  }
}

/** Returns a value of the service itself, which is made at the first start. */
export function serviceValue(database: DatabaseSync, name: string, make: () => string): string {
  // `make` runs on every call, but its result is ignored if the name exists. Reading the value
  // back returns the stored one in both cases.
  database.prepare('INSERT OR IGNORE INTO service_values VALUES (?, ?)').run(name, make())
  return String(database.prepare('SELECT value FROM service_values WHERE name = ?').get(name)?.value)
}

export function setServiceValue(database: DatabaseSync, name: string, value: string): void {
  database.prepare('INSERT OR REPLACE INTO service_values VALUES (?, ?)').run(name, value)
}

/**
 * Opens no transaction of its own, so the caller can change the port and the tokens together.
 */
export function renewWebhookTokens(database: DatabaseSync): void {
  const change = database.prepare('UPDATE webhooks SET webhook_token = ? WHERE id = ?')
  for (const { id } of database.prepare('SELECT id FROM webhooks').all()) change.run(makeWebhookToken(), id!)
}

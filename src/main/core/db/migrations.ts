import { createHash } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

import { PRODUCT_NAME } from '#shared/product.ts'

import { sqlite, transaction } from './connection.ts'

interface JournalEntry {
  /** Identifies the migration in the databases that have it. */
  when: number
  tag: string
}

function readJournal(folder: string): JournalEntry[] {
  return JSON.parse(readFileSync(join(folder, 'journal.json'), 'utf8')) as JournalEntry[]
}

/** Throws before anything is changed in a database that a later version has written. */
export function refuseNewerDatabase(folder: string, database = sqlite()): void {
  if (!database.prepare("SELECT 1 FROM sqlite_master WHERE name = '__drizzle_migrations'").get()) return
  const newest = Number(database.prepare('SELECT max(created_at) AS newest FROM __drizzle_migrations').get()?.newest)
  if (readJournal(folder).every(({ when }) => when < newest)) {
    throw new Error(
      `It belongs to a newer version of ${PRODUCT_NAME}. This version does not understand it, and has changed nothing.`,
    )
  }
}

/**
 * Brings a database of any earlier version up to date, or to the version `last`. When that fails, leaves it as it was.
 */
export function runBundledMigrations(folder: string, database = sqlite(), last = Infinity): void {
  database.exec(`CREATE TABLE IF NOT EXISTS __drizzle_migrations (
    id INTEGER PRIMARY KEY AUTOINCREMENT, hash TEXT NOT NULL, created_at NUMERIC
  )`)
  const newest = Number(database.prepare('SELECT max(created_at) AS newest FROM __drizzle_migrations').get()?.newest)
  const pending = readJournal(folder).filter(({ when }) => when > newest && when <= last)
  if (pending.length === 0) return

  const record = database.prepare('INSERT INTO __drizzle_migrations (hash, created_at) VALUES (?, ?)')
  const migrate = () => {
    for (const { tag, when } of pending) {
      const file = join(folder, `${tag}.sql`)
      if (!existsSync(file)) throw new Error(`Missing bundled SQL for migration: ${tag}`)
      const text = readFileSync(file, 'utf8')
      for (const statements of text.split('--> statement-breakpoint')) database.exec(statements)
      record.run(createHash('sha256').update(text).digest('hex'), when)
    }
  }
  withForeignKeysDisabled(() => transaction(migrate, database), database)
}

/**
 * Lets migrations drop and rebuild a table without deleting the rows that refer to it. Has no effect in a transaction.
 */
export function withForeignKeysDisabled<T>(work: () => T, database = sqlite()): T {
  const before = database.prepare('PRAGMA foreign_keys').get()?.foreign_keys
  database.exec('PRAGMA foreign_keys = OFF')
  try {
    return work()
  } finally {
    database.exec(`PRAGMA foreign_keys = ${Number(before)}`)
  }
}

/** Increase it when the columns of `search_index` change, or what the search service writes into them. */
const SEARCH_INDEX_VERSION = '3'
/** The prefix indexes keep searches for one or two letters fast, since nearly every entry matches those. */
const SEARCH_INDEX = `CREATE VIRTUAL TABLE search_index USING fts5(
  item_type, item_id UNINDEXED, project_id UNINDEXED, task_id UNINDEXED, title, keywords,
  tokenize = 'unicode61 remove_diacritics 1', prefix = '1 2'
)`

/** Creates an empty search table where it is missing or outdated. The search service fills it. */
export function ensureSearchIndex(): void {
  const database = sqlite()
  const version = database.prepare("SELECT value FROM kv WHERE key = 'fts_version'").get()?.value
  const madeBy = database.prepare("SELECT sql FROM sqlite_master WHERE name = 'search_index'").get()?.sql
  if (version === SEARCH_INDEX_VERSION && madeBy === SEARCH_INDEX) return
  transaction(() => {
    database.exec(`DROP TABLE IF EXISTS search_index; ${SEARCH_INDEX}`)
    database
      .prepare("INSERT OR REPLACE INTO kv (key, value, updated_at) VALUES ('fts_version', ?, unixepoch())")
      .run(SEARCH_INDEX_VERSION)
  })
}

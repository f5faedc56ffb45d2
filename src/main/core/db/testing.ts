import { join } from 'node:path'

import { closeDatabase, openDatabase } from './connection.ts'
import { ensureSearchIndex, runBundledMigrations } from './migrations.ts'

export const MIGRATIONS = join(import.meta.dirname, '../../../../migrations')

/** For tests of services: `beforeEach(freshDatabase)` gives each test an empty, migrated database in memory. */
export function freshDatabase(): () => void {
  return openTestDatabase(':memory:')
}

/** Opens and migrates the database in this file. */
export function openTestDatabase(path: string): () => void {
  openDatabase(path)
  runBundledMigrations(MIGRATIONS)
  ensureSearchIndex()
  return closeDatabase
}

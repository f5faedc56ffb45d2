import { join } from 'node:path'

import { closeDatabase, openDatabase } from './connection.ts'
import { ensureSearchIndex, runBundledMigrations } from './migrations.ts'

export const MIGRATIONS = join(import.meta.dirname, '../../../../migrations')

/** For tests of services: `beforeEach(freshDatabase)` gives each test an empty, migrated database in memory. */
export function freshDatabase(): () => void {
  openDatabase(':memory:')
  runBundledMigrations(MIGRATIONS)
  ensureSearchIndex()
  return closeDatabase
}

import type { DatabaseSync } from 'node:sqlite'

import { errorMessage } from '#shared/error-message.ts'

import { closeDatabase, openDatabase } from './connection.ts'
import { resolveDatabasePath } from './database-file.ts'
import { ensureSearchIndex, runBundledMigrations } from './migrations.ts'

interface Options {
  /** Nobody else may use it: the program claims its single instance first. */
  userDataPath: string
  /** The folder `migrations`, wherever it lies beside the running program. */
  migrationsPath: string
}

/** Opens the database and brings it up to date. When that fails the error says which file it was, and none stays open. */
export function initializeDatabase({ userDataPath, migrationsPath }: Options): DatabaseSync {
  const path = resolveDatabasePath({ userDataPath })
  try {
    const database = openDatabase(path)
    runBundledMigrations(migrationsPath)
    ensureSearchIndex()
    return database
  } catch (error) {
    closeDatabase()
    throw new Error(`${errorMessage(error)} (${path})`, { cause: error })
  }
}

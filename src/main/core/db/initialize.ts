import type { DatabaseSync } from 'node:sqlite'

import { errorMessage } from '#shared/error-message.ts'

import { closeDatabase, openDatabase } from './connection.ts'
import { readAllTables, resolveDatabasePath } from './database-file.ts'
import { ensureSearchIndex, refuseNewerDatabase, runBundledMigrations } from './migrations.ts'

interface Options {
  /** No other process may use this folder, so the program claims its single instance first. */
  userDataPath: string
  /** The folder with the SQL migrations. */
  migrationsPath: string
}

/** Opens and migrates the database. If that fails, the database is closed again and the error names its file. */
export function initializeDatabase({ userDataPath, migrationsPath }: Options): DatabaseSync {
  const path = resolveDatabasePath({ userDataPath })
  try {
    const database = openDatabase(path)
    refuseNewerDatabase(migrationsPath)
    readAllTables(database)
    runBundledMigrations(migrationsPath)
    ensureSearchIndex()
    return database
  } catch (error) {
    closeDatabase()
    throw new Error(`${errorMessage(error)} (${path})`, { cause: error })
  }
}

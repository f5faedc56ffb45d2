import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { errorMessage } from '#shared/error-message.ts'

import { PREVIOUS_DB_FILENAME } from '../../core/db/index.ts'

export function resolveLegacyDatabasePath(userDataPath: string): string {
  return join(userDataPath, 'tolvan.db')
}

export function hasLegacyDatabaseFile(userDataPath: string): boolean {
  return existsSync(resolveLegacyDatabasePath(userDataPath))
}

export function resolveBetaDatabasePath(userDataPath: string): string {
  return join(userDataPath, PREVIOUS_DB_FILENAME)
}

export function hasBetaDatabaseFile(userDataPath: string): boolean {
  return existsSync(resolveBetaDatabasePath(userDataPath))
}

/** Throws if the file does not exist or is no database. It is never created or changed. */
export function openLegacyReadOnly(path: string): DatabaseSync {
  let database: DatabaseSync | undefined
  try {
    // The older program may be running, and this process stands still while it waits for a lock.
    database = new DatabaseSync(path, { readOnly: true, timeout: 500 })
    // Reads the file, which opening it does not do.
    database.exec('PRAGMA query_only = ON; SELECT count(*) FROM sqlite_master')
    return database
  } catch (error) {
    database?.close()
    throw new Error(`${path} cannot be read: ${errorMessage(error)}`, { cause: error })
  }
}

import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

export const CURRENT_DB_FILENAME = 'tolvan4.db'
/** The previous generation's file, in the same folder. */
export const PREVIOUS_DB_FILENAME = 'tolvan3.db'

export function resolveDatabasePath({ userDataPath }: { userDataPath: string }): string {
  const chosen = process.env.TOLVAN_DB_FILE?.trim()
  return chosen ? resolve(chosen) : resolveDefaultDatabasePath(userDataPath)
}

/**
 * Returns the path of the database. If only the previous generation's file exists, its data is copied first, without
 * the secrets.
 */
export function resolveDefaultDatabasePath(userDataPath: string): string {
  const current = join(userDataPath, CURRENT_DB_FILENAME)
  const previous = join(userDataPath, PREVIOUS_DB_FILENAME)
  if (existsSync(current) || !existsSync(previous)) return current

  // The copy is renamed only when it is complete, so the next start can repeat an interrupted one.
  const workFolder = `${current}.new`
  const copy = join(workFolder, CURRENT_DB_FILENAME)
  rmSync(workFolder, { recursive: true, force: true })
  try {
    copySqliteDatabase(previous, copy)
    clearCopiedAppSecrets(copy)
    flush(copy)
    // SQLite would apply left-over log files of a deleted database to the new file.
    for (const rest of ['-wal', '-shm']) rmSync(current + rest, { force: true })
    renameSync(copy, current)
  } catch (error) {
    throw new Error(`The data of ${previous} could not be carried over: ${String(error)}`, { cause: error })
  } finally {
    rmSync(workFolder, { recursive: true, force: true })
  }
  return current
}

export function copySqliteDatabase(sourcePath: string, destinationPath: string): void {
  mkdirSync(dirname(destinationPath), { recursive: true })
  const source = new DatabaseSync(sourcePath, { readOnly: true, timeout: 5000 })
  try {
    source.prepare('VACUUM INTO ?').run(destinationPath)
  } finally {
    source.close()
  }
}

/** The secrets of the previous generation cannot be read here: they were encrypted with another key. */
export function clearCopiedAppSecrets(databasePath: string): void {
  const copy = new DatabaseSync(databasePath, { timeout: 5000 })
  try {
    const table = copy.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'app_secrets'").get()
    if (table) copy.exec('DELETE FROM app_secrets')
  } finally {
    copy.close()
  }
}

/** Syncs the file to the disk, which `VACUUM INTO` does not do. */
function flush(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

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

/** Where there is only the previous generation's file, its data is carried over first, without the secrets. */
export function resolveDefaultDatabasePath(userDataPath: string): string {
  const current = join(userDataPath, CURRENT_DB_FILENAME)
  const previous = join(userDataPath, PREVIOUS_DB_FILENAME)
  if (existsSync(current) || !existsSync(previous)) return current

  // The copy gets its name when it is whole: after a break the next start begins anew.
  const workFolder = `${current}.new`
  const copy = join(workFolder, CURRENT_DB_FILENAME)
  rmSync(workFolder, { recursive: true, force: true })
  try {
    copySqliteDatabase(previous, copy)
    clearCopiedAppSecrets(copy)
    flush(copy)
    // SQLite would apply the log of a database that was here before to the new one.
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

/** `VACUUM INTO` leaves it to the system when its file reaches the disk. */
function flush(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { keepPrivate, sqlite } from './connection.ts'

export const CURRENT_DB_FILENAME = 'tolvan4.db'
/** The previous generation's file, in the same folder. */
export const PREVIOUS_DB_FILENAME = 'tolvan3.db'

/** The file that the person has chosen in place of the default one. */
function chosenPath(): string | undefined {
  const chosen = process.env.TOLVAN_DB_FILE?.trim()
  return chosen ? resolve(chosen) : undefined
}

export function resolveDatabasePath({ userDataPath }: { userDataPath: string }): string {
  return chosenPath() ?? resolveDefaultDatabasePath(userDataPath)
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
    keepPrivate(destinationPath)
    source.prepare('VACUUM INTO ?').run(destinationPath)
  } finally {
    source.close()
  }
}

/** Copies the open database to a file beside its own, which has this additional ending. Returns the copy's path. */
export function copyOpenDatabase(ending: string): string {
  const copy = `${sqlite().location()}${ending}`
  removeDatabaseCopy(copy)
  copySqliteDatabase(sqlite().location()!, copy)
  flush(copy)
  return copy
}

/** Also removes the logs of a copy that was interrupted. SQLite would apply them to the next file of this name. */
export function removeDatabaseCopy(copy: string): void {
  for (const part of ['', '-journal', '-wal', '-shm']) rmSync(copy + part, { force: true })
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

const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

/** Whether the error, or one of its causes, says that the content of the file is damaged. */
export function isDatabaseDamaged(error: unknown): boolean {
  if (!(error instanceof Error)) return false
  // The higher bits tell more about the error.
  const code = Number((error as { errcode?: number }).errcode) & 0xff
  return [SQLITE_CORRUPT, SQLITE_NOTADB].includes(code) || isDatabaseDamaged(error.cause)
}

/**
 * Throws if a table is damaged. Opening the database does not show that, but the window could not start without the
 * table's rows.
 */
export function readAllTables(database: DatabaseSync): void {
  const tables = database.prepare(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'search_index%'",
  )
  for (const { name } of tables.all()) {
    // Without the last part, SQLite would only read an index.
    database.exec(`SELECT count(*) FROM "${String(name)}" NOT INDEXED`)
  }
}

interface Replacement {
  /** The damaged file. */
  path: string
  /** Where it will be kept. */
  keptPath: string
  /** Puts another database in its place, or an empty one. */
  replace: (other?: string) => void
}

export function planReplacement({ userDataPath }: { userDataPath: string }): Replacement {
  const current = chosenPath() ?? join(userDataPath, CURRENT_DB_FILENAME)
  const isThere = existsSync(current)
  // Without a current file, the one of the previous generation could not be read. It stays where it is.
  const path = isThere ? current : join(userDataPath, PREVIOUS_DB_FILENAME)
  const keptPath = isThere ? damagedPath(current) : path
  const replace = (other?: string) => {
    if (!isThere && other !== undefined) clearCopiedAppSecrets(other)
    if (isThere) moveDatabase(current, keptPath)
    if (other !== undefined) renameSync(other, current)
    // Without a file, the data of the previous generation would be carried over again.
    else writeFileSync(current, '')
  }
  return { path, keptPath, replace }
}

/** Where a damaged database is kept. */
export function damagedPath(path: string): string {
  return `${path}.damaged-${fileTime()}`
}

/** Renames a database that is closed. */
export function moveDatabase(path: string, newPath: string): void {
  // Whoever repairs the file needs its logs. They go first, because SQLite would apply them to the next file.
  const parts = ['-wal', '-shm', ''].filter(part => existsSync(path + part))
  for (const part of parts) renameSync(path + part, newPath + part)
}

/** The current time as part of a file's name. */
export function fileTime(): string {
  return new Date().toISOString().replaceAll(':', '-')
}

/** Syncs the file to the disk, which `VACUUM INTO` does not do. */
export function flush(path: string): void {
  const file = openSync(path, 'r+')
  try {
    fsyncSync(file)
  } finally {
    closeSync(file)
  }
}

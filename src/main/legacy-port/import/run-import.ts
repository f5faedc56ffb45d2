import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setImmediate as nextTurn } from 'node:timers/promises'

import { errorMessage } from '#shared/error-message.ts'
import type { ImportRequest } from '#shared/legacy-port.ts'
import { APP_SETTINGS, type ChangedSetting } from '#shared/settings.ts'

import {
  all,
  copySqliteDatabase,
  db,
  runBundledMigrations,
  sqlite,
  transaction,
  withForeignKeysDisabled,
} from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService, settingEvents } from '../../core/settings/index.ts'
import { projectManager } from '../../workspace/projects/index.ts'
import { searchService } from '../../workspace/search/index.ts'
import { noteDeletedProject } from '../../workspace/tasks/index.ts'
import { openLegacyReadOnly, resolveBetaDatabasePath, resolveLegacyDatabasePath } from '../sources/index.ts'
import { copyDataOfBefore, keepOrRemoveCopy } from './copy-of-before.ts'
import { portNotes } from './port-notes.ts'
import { portLegacyRows } from './port-rows.ts'
import { changeSetting, portLegacySettings } from './port-settings.ts'
import { clearDestinationDataPreservingSignIn, copyAttachedBetaTables, removeImportedOrphans } from './replace-data.ts'
import { renameLegacyTmuxSessions } from './session-renames.ts'

export interface ImportFolders {
  userDataPath: string
  /** The folder with the SQL migrations. */
  migrationsPath: string
}

const workFolderIn = (userDataPath: string) => join(userDataPath, 'legacy-port.new')

/** Call it at the start too, since the program may have been killed during an import. */
export function cleanUpAfterImport({ userDataPath }: ImportFolders): void {
  try {
    rmSync(workFolderIn(userDataPath), { recursive: true, force: true })
    keepOrRemoveCopy()
  } catch (error) {
    log.warn('legacy-port: the files of an import could not be put away', { error: errorMessage(error) })
  }
}

let isRunning = false

/**
 * Replaces the data by that of the chosen sources, once: after a successful import, this does nothing. Throws if the
 * import fails, and everything is then as before.
 */
export async function runLegacyPort(folders: ImportFolders, request: ImportRequest = {}): Promise<void> {
  if (isRunning) throw new Error('An import is already running.')
  isRunning = true
  try {
    if (portNotes.get('status') === null) await importData(folders, request)
  } finally {
    isRunning = false
  }
}

async function importData(folders: ImportFolders, request: ImportRequest): Promise<void> {
  const { userDataPath, migrationsPath } = folders
  const { sources = ['v0'], conflictChoices } = request
  const start = performance.now()
  const legacyPath = resolveLegacyDatabasePath(userDataPath)
  const betaPath = resolveBetaDatabasePath(userDataPath)
  const [hasV0, hasBeta] = [sources.includes('v0'), sources.includes('v1-beta')]
  // Only an empty list asks for a fresh start.
  if (sources.length > 0 && !hasV0 && !hasBeta) {
    portNotes.setOrThrow('status', 'skipped-legacy')
    return
  }
  if (hasV0 && !existsSync(legacyPath)) {
    log.info('legacy-port: no legacy tolvan.db found, marking complete')
    portNotes.setOrThrow('status', 'no-legacy-file')
    return
  }
  // Usually, the data of the previous version was carried over when this version was started first.
  const keepsData = hasBeta && !existsSync(betaPath)
  if (keepsData) log.warn('legacy-port: v1-beta source selected but tolvan3.db was not found', { path: betaPath })

  const legacy = hasV0 ? openLegacyReadOnly(legacyPath) : undefined
  try {
    const beta =
      hasBeta && !keepsData
        ? copyAndMigrate(betaPath, join(workFolderIn(userDataPath), 'beta.db'), migrationsPath)
        : undefined
    // Their rows are replaced, and agents outside tmux would write for conversations that no longer exist.
    await projectManager.dispose()
    await nextTurn()
    // From here to the end of the transaction nothing else runs, so the copy has everything that is replaced.
    copyDataOfBefore()
    all(db.selectFrom('projects').select(['id', 'path'])).forEach(noteDeletedProject)
    replaceData(beta, () => {
      const { workMode } = appSettingsService.get('interface')
      if (!keepsData) {
        clearDestinationDataPreservingSignIn()
        if (beta) copyAttachedBetaTables()
        removeImportedOrphans()
      }
      if (legacy) {
        const renames = portLegacyRows(legacy, userDataPath, conflictChoices)
        if (renames.length > 0) portNotes.setOrThrow('renames', renames)
        portLegacySettings(userDataPath)
      }
      // The person has just chosen it.
      changeSetting('interface', { workMode })
      portNotes.setOrThrow('status', hasV0 ? 'completed' : hasBeta ? 'kept-beta' : 'wiped-beta')
    })
  } catch (error) {
    log.warn('legacy-port: aborted, nothing was changed', { error: errorMessage(error) })
    throw error
  } finally {
    legacy?.close()
    cleanUpAfterImport(folders)
    // Also after a failure, since listeners may have read a value that was rolled back.
    for (const key of [...Object.keys(APP_SETTINGS), 'providerConfigs']) {
      settingEvents._emit('setting:changed', key as ChangedSetting)
    }
  }
  log.info(`legacy-port: completed in ${Math.round(performance.now() - start)}ms`)
  await nextTurn()
  searchService.backfill()
  await renameLegacyTmuxSessions()
}

/** Runs `work` in one transaction, in which the file `beta` is attached under this name. */
function replaceData(beta: string | undefined, work: () => void): void {
  withForeignKeysDisabled(() => {
    // Impossible in a transaction.
    if (beta !== undefined) sqlite().prepare('ATTACH DATABASE ? AS beta').run(beta)
    try {
      transaction(work)
    } finally {
      if (beta !== undefined) sqlite().exec('DETACH DATABASE beta')
    }
  })
}

/** Copies a database of the previous version and gives the copy the current tables. Returns the copy's path. */
function copyAndMigrate(source: string, copy: string, migrationsPath: string): string {
  copySqliteDatabase(source, copy)
  const database = new DatabaseSync(copy)
  try {
    runBundledMigrations(migrationsPath, database)
  } catch (error) {
    // What it has is copied all the same.
    log.warn('legacy-port: tolvan3.db could not be migrated', { error: errorMessage(error) })
  } finally {
    database.close()
  }
  return copy
}

import { errorMessage } from '#shared/error-message.ts'
import type { ImportRequest, ImportResult, LegacyPortPreview, LegacyPortState } from '#shared/legacy-port.ts'
import { createRPCController } from '#shared/rpc.ts'

import { db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import {
  createLegacyPortPreview,
  hasBetaDatabaseFile,
  hasLegacyDatabaseFile,
  openLegacyReadOnly,
  resolveBetaDatabasePath,
  resolveLegacyDatabasePath,
} from '../sources/index.ts'
import { portNotes } from './port-notes.ts'
import { type ImportFolders, runLegacyPort } from './run-import.ts'
import { renameLegacyTmuxSessions } from './session-renames.ts'

let folders: ImportFolders = { userDataPath: '', migrationsPath: '' }

/** Also completes an import that was interrupted at its end. */
export async function initializeLegacyPort(options: ImportFolders): Promise<void> {
  folders = options
  await renameLegacyTmuxSessions()
}

export const legacyPortController = createRPCController({
  checkStatus(): LegacyPortState {
    const hasLegacyDb = hasLegacyDatabaseFile(folders.userDataPath)
    const hasBetaDb = hasBetaDatabaseFile(folders.userDataPath)
    const hasRows = (table: 'projects' | 'tasks') => first(db.selectFrom(table).select('id').limit(1)) !== undefined
    return {
      hasLegacyDb,
      hasBetaDb,
      hasImportSources: hasLegacyDb || hasBetaDb,
      portStatus: portNotes.get('status'),
      hasExistingData: hasRows('projects') || hasRows('tasks'),
    }
  },

  getPreview(): LegacyPortPreview {
    const { userDataPath } = folders
    const available = { v0: hasLegacyDatabaseFile(userDataPath), v1Beta: hasBetaDatabaseFile(userDataPath) }
    const opened: ReturnType<typeof openLegacyReadOnly>[] = []
    const open = (path: string) => opened[opened.push(openLegacyReadOnly(path)) - 1]
    try {
      const legacy = available.v0 ? open(resolveLegacyDatabasePath(userDataPath)) : undefined
      const beta = available.v1Beta ? open(resolveBetaDatabasePath(userDataPath)) : undefined
      return createLegacyPortPreview(legacy, beta, available)
    } catch (error) {
      log.warn('legacy-port controller: failed to read preview counts', { error: errorMessage(error) })
      return createLegacyPortPreview(undefined, undefined, available)
    } finally {
      for (const database of opened) database.close()
    }
  },

  async runImport(request?: ImportRequest): Promise<ImportResult> {
    try {
      await runLegacyPort(folders, request)
      return { success: true }
    } catch (error) {
      log.error('legacy-port controller: import failed', { error: errorMessage(error) })
      return { success: false, error: errorMessage(error) || 'Import failed' }
    }
  },
})

import { errorMessage } from '#shared/error-message.ts'
import type { ImportRequest, ImportResult, LegacyPortPreview, LegacyPortState } from '#shared/legacy-port.ts'
import { createRPCController } from '#shared/rpc.ts'

import { db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { createLegacyPortPreview, hasBetaDatabaseFile, hasLegacyDatabaseFile } from '../sources/index.ts'
import { portNotes } from './port-notes.ts'
import { cleanUpAfterImport, type ImportFolders, runLegacyPort } from './run-import.ts'
import { renameLegacyTmuxSessions } from './session-renames.ts'

let folders: ImportFolders = { userDataPath: '', migrationsPath: '' }

/** Also completes or cleans up an import that was interrupted. */
export async function initializeLegacyPort(options: ImportFolders): Promise<void> {
  folders = options
  cleanUpAfterImport(folders)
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

  getPreview: (): LegacyPortPreview => createLegacyPortPreview(folders.userDataPath),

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

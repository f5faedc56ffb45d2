import { existsSync, renameSync } from 'node:fs'

import { copyOpenDatabase, fileTime, removeDatabaseCopy, sqlite } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { portNotes } from './port-notes.ts'

const ENDING = '.before-import'
/** A copy with this ending belongs to an import that is under way, or during which the program was killed. */
const UNFINISHED = `${ENDING}.new`

/** Copies the data that an import is about to replace. */
export const copyDataOfBefore = () => copyOpenDatabase(UNFINISHED)

/** Keeps the copy if the import has replaced the data. Otherwise nothing was changed, and the copy is removed. */
export function keepOrRemoveCopy(): void {
  const database = sqlite().location()!
  const copy = database + UNFINISHED
  if (!existsSync(copy)) return
  if (portNotes.get('status') === null) {
    removeDatabaseCopy(copy)
    return
  }
  const kept = `${database}${ENDING}-${fileTime()}`
  renameSync(copy, kept)
  log.info(`legacy-port: the data of before the import is in ${kept}`)
}

import { db, first, run } from '../../core/db/index.ts'

/** A folder on this machine ("local") or on the host of a connection. */
export interface MarkedFolder {
  machine: string
  folder: string
}

// The folders that the program itself has marked as trusted. All others were marked by the person.

export function isOwnMark({ machine, folder }: MarkedFolder): boolean {
  const marks = db.selectFrom('trusted_folders').select('folder').where('machine', '=', machine)
  return first(marks.where('folder', '=', folder)) !== undefined
}

export function rememberMark(mark: MarkedFolder): void {
  run(
    db
      .insertInto('trusted_folders')
      .values({ machine: mark.machine, folder: mark.folder })
      .onConflict(row => row.doNothing()),
  )
}

export function forgetMark({ machine, folder }: MarkedFolder): void {
  run(db.deleteFrom('trusted_folders').where('machine', '=', machine).where('folder', '=', folder))
}

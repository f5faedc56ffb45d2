import { all, db, first, run } from '../../core/db/index.ts'

export interface MarkedFolder {
  /** "local" for this machine, or the id of a host's connection. */
  machine: string
  folder: string
  /** Where the agent keeps its settings. Empty for the person's home folder. */
  settingsFolder: string
}

// The folders that the program itself has marked as trusted. All others were marked by the person.

const marksOf = ({ machine, folder }: Omit<MarkedFolder, 'settingsFolder'>) =>
  db.selectFrom('trusted_folders').select('settings_folder').where('machine', '=', machine).where('folder', '=', folder)

export function isOwnMark(mark: MarkedFolder): boolean {
  return first(marksOf(mark).where('settings_folder', '=', mark.settingsFolder)) !== undefined
}

/** The folders of all settings in which the program has marked the folder. */
export function findOwnMarks(place: Omit<MarkedFolder, 'settingsFolder'>): string[] {
  return all(marksOf(place)).map(mark => mark.settings_folder)
}

export function rememberMark({ machine, folder, settingsFolder }: MarkedFolder): void {
  run(
    db
      .insertInto('trusted_folders')
      .values({ machine, folder, settings_folder: settingsFolder })
      .onConflict(row => row.doNothing()),
  )
}

export function forgetMark({ machine, folder, settingsFolder }: MarkedFolder): void {
  run(
    db
      .deleteFrom('trusted_folders')
      .where('machine', '=', machine)
      .where('folder', '=', folder)
      .where('settings_folder', '=', settingsFolder),
  )
}

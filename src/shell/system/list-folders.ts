import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import path from 'node:path'

import type { FolderListing } from '#shared/shell.ts'

/** The top folders of Windows' drives. The letters A and B belong to floppy disks, which take long to answer. */
export function findDrives(platform = process.platform, exists: (path: string) => boolean = existsSync): string[] {
  if (platform !== 'win32') return []
  return 'CDEFGHIJKLMNOPQRSTUVWXYZ'
    .split('')
    .map(letter => `${letter}:\\`)
    .filter(exists)
}

/** "~" stands for the home folder, as in shells. */
export async function listFolders(wanted: string): Promise<FolderListing> {
  const folder = path.resolve((wanted || '~').replace(/^~(?=$|[/\\])/, () => homedir()))
  const entries = await readdir(folder, { withFileTypes: true })
  const folders = entries.filter(entry => entry.isDirectory() && !entry.name.startsWith('.')).map(entry => entry.name)
  const parent = path.dirname(folder)
  const isTop = parent === folder
  return {
    path: folder,
    parent: isTop ? null : parent,
    drives: isTop ? findDrives().filter(drive => drive !== folder) : [],
    folders: folders.toSorted((a, b) => a.localeCompare(b)),
  }
}

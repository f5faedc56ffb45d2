import { mkdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'

/**
 * Makes a folder with those around it that are missing. Below `/proc`, where nobody can make one, the runtime's own
 * `recursive` way tries for ever.
 */
export async function makeFolders(folder: string): Promise<void> {
  const parent = dirname(folder)
  if (parent !== folder && !(await isFolder(parent))) await makeFolders(parent)
  try {
    await mkdir(folder)
  } catch (error) {
    // Most are there already.
    if (!(await isFolder(folder))) throw error
  }
}

export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    stats => stats.isDirectory(),
    () => false,
  )
}

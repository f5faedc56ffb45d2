import { mkdir, stat } from 'node:fs/promises'
import { dirname } from 'node:path'

/**
 * Creates a folder with its missing parents. Node's own `recursive` option never returns below `/proc`, where nobody
 * can create folders.
 */
export async function makeFolders(folder: string): Promise<void> {
  const parent = dirname(folder)
  if (parent !== folder && !(await isFolder(parent))) await makeFolders(parent)
  try {
    await mkdir(folder)
  } catch (error) {
    // Mostly the folder exists already.
    if (!(await isFolder(folder))) throw error
  }
}

export async function isFolder(path: string): Promise<boolean> {
  return stat(path).then(
    stats => stats.isDirectory(),
    () => false,
  )
}

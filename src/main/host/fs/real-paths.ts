import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'

import { FileSystemError } from './types.ts'

/**
 * The real path of a file on this machine, which need not exist yet. Look it up before writing into a working copy,
 * whose links may be a stranger's.
 */
export async function realTarget(path: string): Promise<string> {
  const real = await orMissing(realpath(path))
  if (real !== undefined) return real
  const entry = await orMissing(lstat(path))
  // A broken link: writing to it would create a file where it points.
  if (entry?.isSymbolicLink()) throw new FileSystemError(`Broken link: ${path}`, 'PATH_ESCAPE', path)
  // Somebody has created the file meanwhile.
  if (entry) return realTarget(path)
  return join(await realParent(path), basename(path))
}

/** The real path of an entry. If the entry is a link itself, that is not followed. */
export async function realEntry(path: string): Promise<string> {
  return join(await realpath(dirname(path)), basename(path))
}

export function isPathInsideRoot(path: string, root: string): boolean {
  const inside = relative(root, path)
  return inside === '' || (inside !== '..' && !inside.startsWith(`..${sep}`) && !isAbsolute(inside))
}

/** Returns undefined for a missing path, and rethrows all other errors. */
export async function orMissing<T>(looking: Promise<T>): Promise<T | undefined> {
  try {
    return await looking
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') return undefined
    throw error
  }
}

/** The real path of the folder around a missing file. That folder may be missing too. */
async function realParent(path: string): Promise<string> {
  const parent = dirname(path)
  // The top folder is its own parent; if even that is missing, the failure says so.
  if (parent === dirname(parent)) return realpath(parent)
  return (await orMissing(realpath(parent))) ?? join(await realParent(parent), basename(parent))
}

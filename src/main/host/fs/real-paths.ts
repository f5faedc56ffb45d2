import { lstat, realpath } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path'

import { FileSystemError } from './types.ts'

/**
 * Where something lies on this machine, or will lie that need not exist yet, with all links on the way resolved. Who
 * writes for the program asks this first: the links in a working copy may be a stranger's.
 */
export async function realTarget(path: string): Promise<string> {
  const real = await orMissing(realpath(path))
  if (real !== undefined) return real
  const entry = await orMissing(lstat(path))
  // A link to nothing: what is written to it would appear where it points.
  if (entry?.isSymbolicLink()) throw new FileSystemError(`Broken link: ${path}`, 'PATH_ESCAPE', path)
  // Somebody has made it in between.
  if (entry) return realTarget(path)
  return join(await realParent(path), basename(path))
}

/** Where an entry itself lies, which may be a link. */
export async function realEntry(path: string): Promise<string> {
  return join(await realpath(dirname(path)), basename(path))
}

export function isPathInsideRoot(path: string, root: string): boolean {
  const inside = relative(root, path)
  return inside === '' || (inside !== '..' && !inside.startsWith(`..${sep}`) && !isAbsolute(inside))
}

/** Answers undefined for a path that is not there, and passes every other failure on. */
export async function orMissing<T>(looking: Promise<T>): Promise<T | undefined> {
  try {
    return await looking
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') return undefined
    throw error
  }
}

/** The real path of the folder around something that does not exist, whose own folders may be missing too. */
async function realParent(path: string): Promise<string> {
  const parent = dirname(path)
  // The top folder is its own parent; if even that is missing, the failure says so.
  if (parent === dirname(parent)) return realpath(parent)
  return (await orMissing(realpath(parent))) ?? join(await realParent(parent), basename(parent))
}

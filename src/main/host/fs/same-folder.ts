import { posix, win32 } from 'node:path'

function relativePath(folder: string, path: string): string | undefined {
  const isPosix = folder.startsWith('/')
  if (path.startsWith('/') !== isPosix) return undefined
  const { relative, isAbsolute } = isPosix ? posix : win32
  const inside = relative(folder, path)
  return isAbsolute(inside) ? undefined : inside
}

/** Compares whole paths of any system. Git writes `C:\app` as "C:/app", and Windows ignores the case of letters. */
export function isSameFolder(one: string, other: string): boolean {
  return relativePath(one, other) === ''
}

/** Whether `path` is the folder or inside it, for whole paths of any system. */
export function isInFolder(path: string, folder: string): boolean {
  const inside = relativePath(folder, path)
  return inside !== undefined && !/^\.\.([/\\]|$)/.test(inside)
}

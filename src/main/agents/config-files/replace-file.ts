import { randomUUID } from 'node:crypto'
import { chmod, lstat, realpath, rename, rm, stat, writeFile } from 'node:fs/promises'

/**
 * Replaces a file atomically, so that nobody reads a half-written one. Keeps its permissions and a symbolic link to it.
 * Calls `isWanted` right before the change; if that returns false, the file stays as it was.
 */
export async function replaceFile(path: string, text: string, isWanted: () => Promise<boolean>): Promise<boolean> {
  const isLink = await lstat(path).then(
    stats => stats.isSymbolicLink(),
    () => false,
  )
  const target = isLink ? await realpath(path) : path
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    // The file may hold credentials, so only its owner may read the temporary copy.
    await writeFile(temporary, text, { flag: 'wx', mode: 0o600, flush: true })
    const old = await stat(target).catch(() => undefined)
    if (old) await chmod(temporary, old.mode)
    if (!(await isWanted())) return false
    await rename(temporary, target)
    return true
  } finally {
    await rm(temporary, { force: true })
  }
}

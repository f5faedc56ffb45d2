import { randomUUID } from 'node:crypto'
import { chmod, lstat, realpath, rename, rm, stat, writeFile } from 'node:fs/promises'

/**
 * Replaces a file in one step, so that nobody ever reads half of it. Its rights stay, and a symbolic link still leads
 * to it. `isWanted` is asked at the last moment; if it says no, all stays as it was.
 */
export async function replaceFile(path: string, text: string, isWanted: () => Promise<boolean>): Promise<boolean> {
  const isLink = await lstat(path).then(
    stats => stats.isSymbolicLink(),
    () => false,
  )
  const target = isLink ? await realpath(path) : path
  const temporary = `${target}.${randomUUID()}.tmp`
  try {
    // It may hold credentials, which nobody else may read meanwhile.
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

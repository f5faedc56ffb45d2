import { randomUUID } from 'node:crypto'
import { type BigIntStats, renameSync, statSync } from 'node:fs'
import { chmod, lstat, realpath, rm, stat, writeFile } from 'node:fs/promises'

import { whenFree } from '../../core/busy-files/index.ts'

/**
 * Replaces a file atomically, so that nobody reads a half-written one. Keeps its permissions and a symbolic link to it.
 * Calls `isWanted` right before the change. If that returns false, or another program writes the file meanwhile, the
 * file stays as it is, and the result is false.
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
    return await whenFree(async () => {
      const before = look(target)
      if (!(await isWanted()) || !isSameVersion(before, look(target))) return false
      // No system can replace a file only if it is unchanged, so as little time as possible passes after the last look.
      renameSync(temporary, target)
      return true
    })
  } finally {
    await rm(temporary, { force: true })
  }
}

const look = (path: string) => statSync(path, { bigint: true, throwIfNoEntry: false })

function isSameVersion(a: BigIntStats | undefined, b: BigIntStats | undefined): boolean {
  return a?.ino === b?.ino && a?.ctimeNs === b?.ctimeNs && a?.size === b?.size
}

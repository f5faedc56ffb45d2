import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Making takes seconds. */
const STALE_MS = 180_000

/**
 * Makes a folder unless it is there. `make` fills a work folder that gets its name when it is whole; whoever
 * wants the same meanwhile waits for it.
 */
export async function makeOnce(target: string, make: (workFolder: string) => Promise<void>): Promise<void> {
  const workFolder = `${target}.new`
  const lock = `${target}.lock`
  mkdirSync(dirname(target), { recursive: true })
  while (!existsSync(target)) {
    try {
      writeFileSync(lock, String(process.pid), { flag: 'wx' })
    } catch {
      if (isAbandoned(lock)) rmSync(lock, { force: true })
      await sleep(100)
      continue
    }
    try {
      // Somebody else may have finished it just now.
      if (existsSync(target)) return
      rmSync(workFolder, { recursive: true, force: true })
      mkdirSync(workFolder)
      await make(workFolder)
      renameSync(workFolder, target)
    } finally {
      rmSync(workFolder, { recursive: true, force: true })
      rmSync(lock, { force: true })
    }
  }
}

/** Whoever holds the lock was ended in the middle of it, as by Ctrl+C. */
function isAbandoned(lock: string): boolean {
  try {
    // Another program may have the owner's number by now.
    if (Date.now() - statSync(lock).mtimeMs > STALE_MS) return true
    const owner = Number(readFileSync(lock, 'utf8'))
    // Nothing stands in it yet while it is being written.
    if (owner) process.kill(owner, 0)
    return false
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ESRCH'
  }
}

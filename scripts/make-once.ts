import { existsSync, mkdirSync, renameSync, rmdirSync, rmSync, statSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Making takes seconds; a work folder this old was left by somebody who was killed. */
const STALE_MS = 180_000

/**
 * Makes a folder unless it is there. `make` fills a work folder that gets its name when it is whole; whoever
 * wants the same meanwhile waits for it.
 */
export async function makeOnce(target: string, make: (workFolder: string) => Promise<void>): Promise<void> {
  const workFolder = `${target}.new`
  mkdirSync(dirname(target), { recursive: true })
  while (!existsSync(target)) {
    try {
      mkdirSync(workFolder)
    } catch {
      const age = Date.now() - (statSync(workFolder, { throwIfNoEntry: false })?.mtimeMs ?? Date.now())
      if (age > STALE_MS) rmSync(workFolder, { recursive: true, force: true })
      await sleep(100)
      continue
    }
    try {
      // Somebody may have finished it since the last look.
      if (existsSync(target)) {
        rmdirSync(workFolder)
        return
      }
      await make(workFolder)
      renameSync(workFolder, target)
    } catch (error) {
      rmSync(workFolder, { recursive: true, force: true })
      throw error
    }
  }
}

import { mkdir, rmdir, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

/** Claude Code holds its lock for some milliseconds. An older one was left behind. */
const STALE_MS = 10_000

/**
 * Changes a file of settings. If it is Claude Code's own, the agent waits meanwhile, and this waits for the agent: it
 * makes a folder beside the file while it reads and writes it, and would overwrite what others write in that time.
 */
export async function whileClaudeWaits<T>(settings: string, change: () => Promise<T>): Promise<T> {
  if (basename(settings) !== '.claude.json') return change()
  const lock = `${settings}.lock`
  const isOurs = await makeLock(lock)
  try {
    return await change()
  } finally {
    if (isOurs) await rmdir(lock).catch(() => {})
  }
}

/** Returns false if there can be no lock, for example because the folder is read-only. */
async function makeLock(path: string): Promise<boolean> {
  for (const start = Date.now(); Date.now() - start <= STALE_MS; await sleep(20)) {
    try {
      await mkdir(path)
      return true
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') return false
    }
    const made = await stat(path).then(
      ({ mtimeMs }) => mtimeMs,
      () => Date.now(),
    )
    if (Math.abs(Date.now() - made) > STALE_MS) await rmdir(path).catch(() => {})
  }
  return false
}

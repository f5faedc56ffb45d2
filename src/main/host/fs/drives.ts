import { stat, statfs } from 'node:fs/promises'

/** Long enough to cost nothing while thousands of files are read. */
const FRESH_MS = 500

interface Drive {
  answeredAt: number
  question?: Promise<void>
}

const drives = new Map<string | number, Drive>()
/** The numbers of the drives that hold the folders. A drive has one once it has answered. */
const numbers = new Map<string, number>()

/**
 * Resolves once the drive with a folder answers. A call to a network drive that has gone silent may never end, and each
 * one blocks one of the four threads in which Node.js reads and writes files. So only one call at a time waits for such a
 * drive, and the files of all others can be used meanwhile. Returns undefined if it has just answered, since a promise for
 * each of 100,000 files takes time.
 */
export function driveAnswers(folder: string, ask = askDrive): Promise<void> | undefined {
  const place = numbers.get(folder) ?? folder
  const drive = drives.get(place) ?? { answeredAt: -Infinity }
  if (performance.now() - drive.answeredAt < FRESH_MS) return undefined
  drives.set(place, drive)
  return (drive.question ??= question(drive, folder, ask))
}

async function question(drive: Drive, folder: string, ask: typeof askDrive): Promise<void> {
  try {
    const number = await ask(folder)
    numbers.set(folder, number)
    drives.delete(folder)
    if (!drives.has(number)) drives.set(number, drive)
  } catch {
    // An error is an answer too. The caller's own call will fail with it.
  }
  drive.question = undefined
  drive.answeredAt = performance.now()
}

async function askDrive(folder: string): Promise<number> {
  // What is known of the folder itself can come from this machine's memory.
  await statfs(folder)
  return numbers.get(folder) ?? (await stat(folder)).dev
}

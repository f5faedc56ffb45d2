import { whileVisible } from '../../core/resource/index.ts'
import { readStamp, type Stamp } from './file-on-disk.ts'
import type { FileAddress } from './types.ts'

/**
 * Polling is needed because not every change causes an event: SSH hosts report no edits, and some folders are not
 * watched.
 */
const LOOK_MS = 3000

interface Reader {
  /** The first read, if it is still running. There is nothing to compare with until it is done. */
  firstRead?: Promise<void>
  /** The file's stamp when it was last read. */
  getStamp(): Stamp | undefined
  read(stamp: Stamp): Promise<void>
}

/** Polls a visible file and reads it again when its stamp has changed. Returns a function that stops this. */
export function lookForChanges(file: FileAddress, { firstRead, getStamp, read }: Reader): () => void {
  /**
   * SSH hosts report times in whole seconds, so a second change within the same second has the same stamp. The file is
   * therefore read once more after each change.
   */
  let isFresh = false
  const look = async () => {
    await firstRead
    const stamp = await readStamp(file)
    if (stamp === undefined) return
    const isOther = stamp !== getStamp()
    if (isOther || isFresh) await read(stamp)
    isFresh = isOther
  }
  return whileVisible(() => {
    void look()
    const timer = setInterval(() => void look(), LOOK_MS)
    return () => clearInterval(timer)
  })
}

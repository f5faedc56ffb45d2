import { whileVisible } from '../../core/resource/index.ts'
import { readStamp, type Stamp } from './file-on-disk.ts'
import type { FileAddress } from './types.ts'

/** Not every change of a file is told: no SSH host tells of edits, and some folders are not watched. */
const LOOK_MS = 3000

interface Reader {
  /** One that is on its way. Until it is done, there is nothing to compare with. */
  firstRead?: Promise<void>
  /** Of the file when it was last read. */
  getStamp(): Stamp | undefined
  read(stamp: Stamp): Promise<void>
}

/** Has a file that the person sees read again whenever it looks different. Returns a function that stops that. */
export function lookForChanges(file: FileAddress, { firstRead, getStamp, read }: Reader): () => void {
  /** An SSH host tells times in whole seconds, so behind a change there may be a second one that looks the same. */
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

import { constants, open } from 'node:fs/promises'

/**
 * Replaces what a file holds and leaves the file itself in place, with its links, owner and rights, so that whoever
 * watches or mounts it sees the change. A missing file is made.
 */
export async function overwrite(path: string, bytes: Buffer): Promise<void> {
  // Without O_TRUNC, which would lose the old text before the new one has found room.
  const file = await open(path, constants.O_WRONLY | constants.O_CREAT)
  try {
    const { size } = await file.stat()
    const write = async (start: number, end: number) => {
      for (let at = start; at < end;) at += (await file.write(bytes, at, end - at, at)).bytesWritten
    }
    try {
      // What is longer than the old text goes first: on a full disk it fails here, with nothing lost.
      await write(size, bytes.length)
    } catch (error) {
      await file.truncate(size)
      throw error
    }
    await write(0, Math.min(size, bytes.length))
    await file.truncate(bytes.length)
  } finally {
    await file.close()
  }
}

/** An open file whose content is to be replaced. */
interface OpenFile {
  size: number
  /** Writes the new content's bytes from `start` to `end` at the same place in the file. */
  write(start: number, end: number): Promise<unknown>
  truncate(size: number): Promise<unknown>
}

/** Replaces what a file holds without ever emptying it. */
export async function overwrite({ size, write, truncate }: OpenFile, newSize: number): Promise<void> {
  if (newSize > size) {
    // The part beyond the old size is written first. If the disk is full, this fails before any old text is lost.
    try {
      await write(size, newSize)
    } catch (error) {
      await truncate(size)
      throw error
    }
  }
  await write(0, Math.min(size, newSize))
  // Without this check it could cut off text that somebody else has appended meanwhile.
  if (newSize < size) await truncate(newSize)
}

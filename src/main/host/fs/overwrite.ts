/** A file that is open for writing, in place of whose old bytes new ones are to stand. */
interface OpenFile {
  size: number
  /** Writes the new bytes from `start` to `end` where they belong. */
  write(start: number, end: number): Promise<unknown>
  truncate(size: number): Promise<unknown>
}

/** Replaces what a file holds without ever emptying it. */
export async function overwrite({ size, write, truncate }: OpenFile, newSize: number): Promise<void> {
  if (newSize > size) {
    // What is longer than the old text goes first: on a full disk it fails here, with nothing lost.
    try {
      await write(size, newSize)
    } catch (error) {
      await truncate(size)
      throw error
    }
  }
  await write(0, Math.min(size, newSize))
  // Otherwise it would only cut off what somebody else has written there since.
  if (newSize < size) await truncate(newSize)
}

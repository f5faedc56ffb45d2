import type { Stats } from 'node:fs'
import { open, readFile, stat } from 'node:fs/promises'

import { assertFile } from './checks.ts'
import { FileSystemError } from './types.ts'

/** The most that is read where somebody needs a whole file. No real text or configuration is longer. */
export const MAX_WHOLE_BYTES = 64 * 1024 * 1024
const BLOCK_BYTES = 1 << 16

interface Reading {
  stats: Stats
  maxBytes: number
  /** What errors call the file. */
  name: string
}

/**
 * Reads the first bytes of a file. Throws for everything else, since a pipe or a device may never end. The system has
 * files of size 0 that do not end either, and a stranger's link may lead to one.
 */
export async function readStart(
  path: string,
  { stats, maxBytes, name }: Reading,
): Promise<{ bytes: Buffer; isWhole: boolean }> {
  assertFile(stats, name)
  // Files that tell their size end. Reading them at once takes half the time.
  if (stats.size > 0 && stats.size <= maxBytes) return keepStart(await readFile(path), maxBytes)
  const file = await open(path)
  try {
    const blocks: Buffer[] = []
    let length = 0
    // One byte more than expected shows whether the file goes on.
    let wanted = stats.size + 1
    while (length <= maxBytes) {
      // The system gives some of its files only in units of 8 bytes.
      const block = Buffer.allocUnsafe(8 * Math.ceil(Math.min(wanted, maxBytes + 1 - length) / 8))
      const { bytesRead } = await file.read(block, 0, block.length)
      if (bytesRead === 0) break
      blocks.push(block.subarray(0, bytesRead))
      length += bytesRead
      wanted = BLOCK_BYTES
    }
    return keepStart(blocks.length === 1 ? blocks[0]! : Buffer.concat(blocks), maxBytes)
  } finally {
    await file.close()
  }
}

const keepStart = (bytes: Buffer, maxBytes: number) => ({
  bytes: bytes.subarray(0, maxBytes),
  isWhole: bytes.length <= maxBytes,
})

/** Reads a file that may be a stranger's. Throws if it is too long: a part of it could be written back as the whole. */
export async function readWhole(path: string): Promise<Buffer> {
  const { bytes, isWhole } = await readStart(path, { stats: await stat(path), maxBytes: MAX_WHOLE_BYTES, name: path })
  if (!isWhole) throw tooLong(path)
  return bytes
}

export async function readTextFile(path: string): Promise<string> {
  return (await readWhole(path)).toString('utf8')
}

export function tooLong(path: string): FileSystemError {
  return new FileSystemError(`${path} is longer than ${MAX_WHOLE_BYTES / 2 ** 20} MB`, 'UNKNOWN', path)
}

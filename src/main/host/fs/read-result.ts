import { isUtf8 } from 'node:buffer'

import type { FileEntry, ReadResult } from './types.ts'

/** How much of a file is read when the caller names no limit: what an editor can show without a wait. */
export const MAX_TEXT_BYTES = 200 * 1024

/** A byte-order mark stays in the text, so that saving keeps it. */
export function toReadResult(
  bytes: Buffer,
  { size, mtime }: Pick<FileEntry, 'size' | 'mtime'>,
  truncated = size > bytes.length,
): ReadResult {
  return { content: bytes.toString('utf8'), truncated, totalSize: size, mtime, lossy: truncated || !isUtf8(bytes) }
}

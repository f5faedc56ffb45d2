import { dataOf, failureText, rpc } from '../../core/rpc/index.ts'
import { toEditorText } from './file-form.ts'
import { hashText } from './kept-texts.ts'
import type { FileAddress } from './types.ts'

/** Larger files would open slowly. It is also the default limit of the main process. */
const MAX_BYTES = 200 * 1024

export interface TextOnDisk {
  kind: 'text'
  /** The exact text, with byte-order mark and line endings. */
  fileText: string
  /** The text in the editor's format. */
  text: string
  hash: string
  whyReadOnly?: string
}

/** The state of a file when it was last read. */
export type FileOnDisk =
  | TextOnDisk
  | { kind: 'missing'; hash: 'missing' }
  | { kind: 'too-large'; hash: string; totalSize: number }

/** A text that changes whenever the file does. */
export type Stamp = string

const MISSING: Stamp = 'missing'
const makeStamp = (mtime: number, size: number): Stamp => `${mtime} ${size}`

const placeOf = ({ projectId, workspaceId, filePath }: FileAddress) => [projectId, workspaceId, filePath] as const

/**
 * Rejects when the state is unknown, for example because the host is disconnected. `ownBytes` raises the size limit for
 * a text that the person has saved.
 */
export async function readFile(file: FileAddress, ownBytes: number): Promise<{ onDisk: FileOnDisk; stamp: Stamp }> {
  // Others may have added to the file since.
  const maxBytes = ownBytes > MAX_BYTES ? ownBytes + MAX_BYTES : MAX_BYTES
  const result = await rpc.fs.readFile(...placeOf(file), maxBytes)
  if (!result.success) {
    const look = await rpc.fs.statFile(...placeOf(file))
    if (look.success && look.data.entry === null)
      return { onDisk: { kind: 'missing', hash: 'missing' }, stamp: MISSING }
    throw new Error(failureText(result.error))
  }
  const { content, truncated, totalSize, mtime, lossy, linkTarget } = result.data
  const onDisk: FileOnDisk = truncated
    ? { kind: 'too-large', hash: `${totalSize} bytes`, totalSize }
    : textOnDisk(content, lossy ? NOT_TEXT : linkTarget && leadsOut(linkTarget))
  return { onDisk, stamp: makeStamp(mtime, totalSize) }
}

const NOT_TEXT = 'This file is not in UTF-8. Saving it would change what cannot be shown here, so it is read-only.'
const leadsOut = (target: string) =>
  `This file is a link to ${target}, outside of the task's folder, so it is read-only.`

export function textOnDisk(fileText: string, whyReadOnly?: string): TextOnDisk {
  return { kind: 'text', fileText, text: toEditorText(fileText), hash: hashText(fileText), whyReadOnly }
}

/** Returns the number of bytes written. */
export async function writeFile(file: FileAddress, fileText: string): Promise<number> {
  return dataOf(await rpc.fs.writeFile(...placeOf(file), fileText)).bytesWritten
}

/** Returns undefined if the file's state is unknown. */
export async function readStamp(file: FileAddress): Promise<Stamp | undefined> {
  const result = await rpc.fs.statFile(...placeOf(file)).catch(() => undefined)
  if (!result?.success) return undefined
  const { entry } = result.data
  return entry ? makeStamp(entry.mtime, entry.size) : MISSING
}

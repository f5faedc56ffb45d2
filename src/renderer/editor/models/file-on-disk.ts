import { rpc } from '../../core/rpc/index.ts'
import { fileErrorMessage } from '../../stores/files/index.ts'
import { toEditorText } from './file-form.ts'
import { hashText } from './kept-texts.ts'
import type { FileAddress } from './types.ts'

/** What an editor shows without a wait. The main process reads no more either, unless it is told to. */
const MAX_BYTES = 200 * 1024

export interface TextOnDisk {
  kind: 'text'
  /** As it stands there, with its byte-order mark and its own line ends. */
  fileText: string
  /** The same as the editor has it. */
  text: string
  hash: string
  whyReadOnly?: string
}

/** A file, as it was when it was last looked at. */
export type FileOnDisk =
  | TextOnDisk
  | { kind: 'missing'; hash: 'missing' }
  | { kind: 'too-large'; hash: string; totalSize: number }

/** Something that changes with the file. */
export type Stamp = string

const MISSING: Stamp = 'missing'
const makeStamp = (mtime: number, size: number): Stamp => `${mtime} ${size}`

const placeOf = ({ projectId, workspaceId, filePath }: FileAddress) => [projectId, workspaceId, filePath] as const

/** Fails when nobody can tell, as with a host that is away. A person's own text may be longer than others. */
export async function readFile(file: FileAddress, ownBytes: number): Promise<{ onDisk: FileOnDisk; stamp: Stamp }> {
  // Somebody may have added to it since.
  const maxBytes = ownBytes > MAX_BYTES ? ownBytes + MAX_BYTES : MAX_BYTES
  const result = await rpc.fs.readFile(...placeOf(file), maxBytes)
  if (!result.success) {
    const look = await rpc.fs.statFile(...placeOf(file))
    if (look.success && look.data.entry === null)
      return { onDisk: { kind: 'missing', hash: 'missing' }, stamp: MISSING }
    throw new Error(fileErrorMessage(result.error))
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

/** Returns the number of bytes. */
export async function writeFile(file: FileAddress, fileText: string): Promise<number> {
  const result = await rpc.fs.writeFile(...placeOf(file), fileText)
  if (!result.success) throw new Error(fileErrorMessage(result.error))
  return result.data.bytesWritten
}

/** Undefined when nobody can tell. */
export async function readStamp(file: FileAddress): Promise<Stamp | undefined> {
  const result = await rpc.fs.statFile(...placeOf(file)).catch(() => undefined)
  if (!result?.success) return undefined
  const { entry } = result.data
  return entry ? makeStamp(entry.mtime, entry.size) : MISSING
}

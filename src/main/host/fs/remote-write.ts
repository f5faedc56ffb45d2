import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'

import type { Stats } from 'ssh2'

import { assertFile } from './checks.ts'
import { overwrite } from './overwrite.ts'
import { WRITE_EXISTING, type RemoteFile, type SftpSession } from './sftp-session.ts'
import { FileSystemError } from './types.ts'

/** The new content of a file, which is read in pieces while it is sent. */
export interface Content {
  size: number
  take(start: number, end: number): Buffer | Promise<Buffer>
}

/**
 * Writes a file on a host. An existing file is replaced in one step, so that a lost connection leaves the old one
 * intact. A temporary file that could not be removed is added to `leftovers`.
 */
export async function writeRemoteFile(
  sftp: SftpSession,
  path: string,
  content: Content,
  leftovers: Set<string>,
): Promise<void> {
  // Writes to a link's target, so that the link stays.
  const target = await sftp.realPath(path)
  const stats = await sftp.stat(target).catch(unlessMissing)
  if (stats) assertFile(stats, path)

  // A read-only file could still be replaced. Only opening it shows whether it may be written.
  await sftp.use(target, stats ? WRITE_EXISTING : 'w', async file => {
    if (stats && (await replaceFile(sftp, target, stats, content, leftovers))) return
    const write = (start: number, end: number) =>
      sftp.write(file, start, end - start, (from, to) => content.take(start + from, start + to))
    const truncate = (size: number) => sftp.setAttributes(file, { size })
    await overwrite({ size: stats?.size ?? 0, write, truncate }, content.size)
  })
}

/** Writes a temporary file and moves it over the old one. Returns false when the host does not allow that. */
async function replaceFile(
  sftp: SftpSession,
  target: string,
  old: Stats,
  content: Content,
  leftovers: Set<string>,
): Promise<boolean> {
  const beside = posix.join(posix.dirname(target), `.tolvan-${randomUUID()}`)
  let isSending = false
  try {
    const send = async (file: RemoteFile) => {
      // The file keeps its owner, who may be somebody else.
      await sftp.setAttributes(file, { uid: old.uid, gid: old.gid, mode: old.mode & 0o7777 })
      isSending = true
      await sftp.write(file, 0, content.size, content.take)
    }
    // Nobody else may open the temporary file until it has the permissions of the old one.
    await sftp.use(beside, 'wx', send, { mode: 0o600 })
    isSending = false
    await sftp.replace(beside, target)
    return true
  } catch (error) {
    await sftp.unlink(beside).catch(() => leftovers.add(beside))
    if (isSending) throw error
    return false
  }
}

/** For `catch()`: returns undefined for a missing file, and rethrows all other errors. */
export function unlessMissing(error: unknown): undefined {
  if (error instanceof FileSystemError && error.code === 'NOT_FOUND') return undefined
  throw error
}

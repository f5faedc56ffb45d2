import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'

import type { Stats } from 'ssh2'

import { assertFile } from './checks.ts'
import { overwrite } from './overwrite.ts'
import { WRITE_EXISTING, type RemoteFile, type SftpSession } from './sftp-session.ts'
import { FileSystemError } from './types.ts'

/** What a file is to hold; its pieces are taken as they are sent. */
export interface Content {
  size: number
  take(start: number, end: number): Buffer | Promise<Buffer>
}

/**
 * Writes a file on a host. One that is there is replaced in one step, so that a lost connection leaves the old one. What
 * it then leaves beside it is added to `leftovers`.
 */
export async function writeRemoteFile(
  sftp: SftpSession,
  path: string,
  content: Content,
  leftovers: Set<string>,
): Promise<void> {
  // A link stays a link.
  const target = await sftp.realPath(path)
  const stats = await sftp.stat(target).catch(unlessMissing)
  if (stats) assertFile(stats, path)

  // A file that is read-only could still be replaced; only opening it tells that it may not be written.
  await sftp.use(target, stats ? WRITE_EXISTING : 'w', async file => {
    if (stats && (await replaceFile(sftp, target, stats, content, leftovers))) return
    const write = (start: number, end: number) =>
      sftp.write(file, start, end - start, (from, to) => content.take(start + from, start + to))
    const truncate = (size: number) => sftp.setAttributes(file, { size })
    await overwrite({ size: stats?.size ?? 0, write, truncate }, content.size)
  })
}

/** Writes beside the file, then moves that into its place. Answers false when the host does not allow it. */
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
      // Another person's file must stay theirs.
      await sftp.setAttributes(file, { uid: old.uid, gid: old.gid, mode: old.mode & 0o7777 })
      isSending = true
      await sftp.write(file, 0, content.size, content.take)
    }
    // Until it has the rights of the old one, nobody else may open it.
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

/** For a missing file as an answer: returns undefined then, and passes all other failures on. */
export function unlessMissing(error: unknown): undefined {
  if (error instanceof FileSystemError && error.code === 'NOT_FOUND') return undefined
  throw error
}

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

/** A file that is to be written, which need not exist yet. */
interface Target {
  /** The path as the person knows it. */
  path: string
  /** The real path, so that a link stays. */
  real: string
  stats: Stats | undefined
}

/**
 * Writes a file on a host. It gets its place in one step, so that a lost connection leaves the old file intact and no
 * half of a new one. A temporary file that could not be removed is added to `leftovers`.
 */
export async function writeRemoteFile(
  sftp: SftpSession,
  { path, real, stats }: Target,
  content: Content,
  leftovers: Set<string>,
): Promise<void> {
  if (stats) assertFile(stats, path)
  if (await replaceFile(sftp, real, stats, content, leftovers)) return
  await sftp.use(real, stats ? WRITE_EXISTING : 'w', async file => {
    const write = (start: number, end: number) =>
      sftp.write(file, start, end - start, (from, to) => content.take(start + from, start + to))
    const truncate = (size: number) => sftp.setAttributes(file, { size })
    await overwrite({ size: stats?.size ?? 0, write, truncate }, content.size)
  })
}

/**
 * Writes a temporary file and moves it over the old one, if there is any. Returns false when the host does not allow
 * that.
 */
async function replaceFile(
  sftp: SftpSession,
  target: string,
  old: Stats | undefined,
  content: Content,
  leftovers: Set<string>,
): Promise<boolean> {
  const beside = posix.join(posix.dirname(target), `.tolvan-${randomUUID()}`)
  let isPermitted = false
  const send = async (file: RemoteFile) => {
    // The file keeps its owner, who may be somebody else. Hosts follow the order of requests for one file.
    const [owned, sent] = await Promise.allSettled([
      old && sftp.setAttributes(file, { uid: old.uid, gid: old.gid, mode: old.mode & 0o7777 }),
      sftp.write(file, 0, content.size, content.take, { isLast: true }),
    ])
    isPermitted = owned.status === 'fulfilled'
    for (const result of [owned, sent]) if (result.status === 'rejected') throw result.reason
  }
  const [opened, written] = await Promise.allSettled([
    // A read-only file could still be replaced. Only opening it shows whether it may be written.
    old && sftp.use(target, WRITE_EXISTING, async () => {}),
    // Nobody else may open the temporary file until it has the permissions of the old one.
    sftp.use(beside, 'wx', send, old && { mode: 0o600 }),
  ])
  // The folder has to be made first.
  if (!old && written.status === 'rejected' && isMissing(written.reason)) throw written.reason
  const isReady = opened.status === 'fulfilled' && written.status === 'fulfilled'
  if (isReady && (await succeeds(sftp.replace(beside, target)))) return true
  await sftp
    .unlink(beside)
    .catch(unlessMissing)
    .catch(() => leftovers.add(beside))
  if (opened.status === 'rejected') throw opened.reason
  if (written.status === 'rejected' && isPermitted) throw written.reason
  return false
}

async function succeeds(work: Promise<unknown>): Promise<boolean> {
  return work.then(
    () => true,
    () => false,
  )
}

/** For `catch()`: returns undefined for a missing file, and rethrows all other errors. */
export function unlessMissing(error: unknown): undefined {
  if (isMissing(error)) return undefined
  throw error
}

function isMissing(error: unknown): boolean {
  return error instanceof FileSystemError && error.code === 'NOT_FOUND'
}

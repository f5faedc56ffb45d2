import type { FileEntryWithStats, InputAttributes, SFTPWrapper, Stats } from 'ssh2'

import { errorMessage } from '#shared/error-message.ts'

import { FileSystemError } from './types.ts'

const END = 1
const NO_SUCH_FILE = 2
const PERMISSION_DENIED = 3

/** Opens an existing file for writing without emptying it. */
export const WRITE_EXISTING = 0x2
type OpenFlags = 'r' | 'w' | 'wx' | typeof WRITE_EXISTING

/** The largest request that OpenSSH accepts. For a host with a lower limit, the client splits it. */
const CHUNK_SIZE = 255 * 1024
/** Every host accepts a request of this size. */
const SMALL_CHUNK_SIZE = 32 * 1024
/** Enough to keep a distant host busy. */
const REQUESTS_AT_ONCE = 16

/** An open file of the host. */
export interface RemoteFile {
  path: string
  handle: Buffer
  close: () => Promise<void>
}

/**
 * Wraps an SFTP session with promises, and with errors that name the path. An operation of several steps must stay on
 * one session, since the handle of a file means another file on the next session.
 */
export class SftpSession {
  readonly #sftp: SFTPWrapper

  constructor(sftp: SFTPWrapper) {
    this.#sftp = sftp
  }

  /** The status of a link's target. */
  stat(path: string): Promise<Stats> {
    return call(path, done => this.#sftp.stat(path, done))
  }

  lstat(path: string): Promise<Stats> {
    return call(path, done => this.#sftp.lstat(path, done))
  }

  async readFolder(path: string): Promise<FileEntryWithStats[]> {
    const handle = await call<Buffer>(path, done => this.#sftp.opendir(path, done))
    const readPart = () =>
      call<FileEntryWithStats[] | undefined>(path, done =>
        this.#sftp.readdir(handle, (error, entries) =>
          (error as { code?: unknown } | undefined)?.code === END ? done(undefined, undefined) : done(error, entries),
        ),
      )
    try {
      const found: FileEntryWithStats[] = []
      // Hosts send about a hundred entries for each request, so several are sent at once, and more for larger folders.
      for (let requests = 2; ; requests *= 2) {
        const parts = await Promise.all(Array.from({ length: requests }, readPart))
        for (const part of parts) {
          if (!part) return found
          found.push(...part)
        }
      }
    } finally {
      call<void>(path, done => this.#sftp.close(handle, done)).catch(() => {})
    }
  }

  mkdir(path: string): Promise<void> {
    return call(path, done => this.#sftp.mkdir(path, done))
  }

  unlink(path: string): Promise<void> {
    return call(path, done => this.#sftp.unlink(path, done))
  }

  rename(path: string, target: string): Promise<void> {
    return call(path, done => this.#sftp.rename(path, target, done))
  }

  /** Replaces a file in one step, which not every host supports. */
  replace(path: string, target: string): Promise<void> {
    return call(path, done => this.#sftp.ext_openssh_rename(path, target, done))
  }

  /** The path without links; its last part need not exist. */
  realPath(path: string): Promise<string> {
    return call(path, done => this.#sftp.realpath(path, done))
  }

  /** Opens a file while `work` runs. `mode` is for a new file, and the host may restrict it. */
  async use<T>(
    path: string,
    flags: OpenFlags,
    work: (file: RemoteFile) => Promise<T>,
    { mode = 0o666 } = {},
  ): Promise<T> {
    const handle = await call<Buffer>(path, done => this.#sftp.open(path, flags, { mode }, done))
    let closed: Promise<void> | undefined
    const close = () => {
      closed ??= call<void>(path, done => this.#sftp.close(handle, done))
      closed.catch(() => {})
      return closed
    }
    try {
      return await work({ path, handle, close })
    } finally {
      const closing = close()
      // After reading, an error on closing does not matter.
      if (flags !== 'r') await closing
    }
  }

  setAttributes({ path, handle }: RemoteFile, attributes: InputAttributes): Promise<void> {
    return call(path, done => this.#sftp.fsetstat(handle, attributes, done))
  }

  /** Reads the first `length` bytes, or all of a shorter file, and the size of that same file. */
  async readFile(path: string, length: number): Promise<{ bytes: Buffer; size: number }> {
    return this.use(path, 'r', async file => {
      const status = call<Stats>(path, done => this.#sftp.fstat(file.handle, done))
      const [bytes, { size }] = await Promise.all([this.#read(file, length), status])
      return { bytes, size }
    })
  }

  async #read({ path, handle }: RemoteFile, length: number): Promise<Buffer> {
    const bytes = Buffer.allocUnsafe(length)
    let end = length
    await inChunks(length, async (start, chunkEnd) => {
      // Hosts may send less than was requested.
      for (let at = start; at < chunkEnd;) {
        const count = await call<number>(path, done => this.#sftp.read(handle, bytes, at, chunkEnd - at, at, done))
        if (count === 0) {
          end = Math.min(end, at)
          return
        }
        at += count
      }
    })
    return bytes.subarray(0, end)
  }

  /**
   * Writes `length` bytes at `position`, and gets them piece by piece from `take`. With `isLast`, the file is closed
   * without waiting if a single request is enough, since hosts follow the order of the requests for a file.
   */
  async write(
    { path, handle, close }: RemoteFile,
    position: number,
    length: number,
    take: (start: number, end: number) => Buffer | Promise<Buffer>,
    { isLast = false } = {},
  ): Promise<void> {
    await inChunks(length, async (start, end) => {
      const chunk = await take(start, end)
      const written = call<void>(path, done => this.#sftp.write(handle, chunk, 0, chunk.length, position + start, done))
      if (isLast && length <= SMALL_CHUNK_SIZE) void close()
      await written
    })
  }
}

/** Splits `length` bytes into chunks and works on several of them at a time, until one fails. */
async function inChunks(length: number, work: (start: number, end: number) => Promise<void>): Promise<void> {
  let next = 0
  const worker = async () => {
    while (next < length) {
      const start = next
      next += CHUNK_SIZE
      await work(start, Math.min(next, length))
    }
  }
  const workers = Math.min(REQUESTS_AT_ONCE, Math.ceil(length / CHUNK_SIZE))
  try {
    await Promise.all(Array.from({ length: workers }, worker))
  } finally {
    next = length
  }
}

type Done<T> = (error: Error | null | undefined, result: T) => void

function call<T>(path: string, start: (done: Done<T>) => void): Promise<T> {
  return new Promise<T>((resolve, reject) => start((error, result) => (error ? reject(error) : resolve(result)))).catch(
    (error: unknown) => {
      throw mapSftpError(error, path)
    },
  )
}

function mapSftpError(error: unknown, path: string): FileSystemError {
  const message = errorMessage(error)
  const status = (error as { code?: unknown }).code
  if (status === NO_SUCH_FILE || message.includes('No such file'))
    return new FileSystemError(`File or directory not found: ${path}`, 'NOT_FOUND', path)
  if (status === PERMISSION_DENIED || message.includes('Permission denied'))
    return new FileSystemError(`Permission denied: ${path}`, 'PERMISSION_DENIED', path)
  if (message.includes('is a directory'))
    return new FileSystemError(`Path is a directory: ${path}`, 'IS_DIRECTORY', path)
  if (message.includes('Not a directory'))
    return new FileSystemError(`Path is not a directory: ${path}`, 'NOT_DIRECTORY', path)
  // The client uses the last two messages when a session has ended.
  if (/connection|Not connected|No response from server/i.test(message))
    return new FileSystemError(`Connection error: ${message}`, 'CONNECTION_ERROR', path)
  return new FileSystemError(`Filesystem error: ${message}`, 'UNKNOWN', path)
}

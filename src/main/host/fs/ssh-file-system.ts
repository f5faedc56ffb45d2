import { open } from 'node:fs/promises'
import { extname, posix, sep } from 'node:path'

import type { Stats } from 'ssh2'

import { errorMessage } from '#shared/error-message.ts'
import type { WatchEvent } from '#shared/events.ts'
import { isWithin } from '#shared/paths.ts'

import { log } from '../../core/log/index.ts'
import { createTurns } from '../../core/turns/index.ts'
import { SshExecutionContext } from '../exec/index.ts'
import type { SshClientProxy } from '../ssh/index.ts'
import { alreadyExists, assertFile, leadsIntoGit, leadsOut } from './checks.ts'
import { ALLOWED_IMAGE_EXTENSIONS, toImageResult } from './images.ts'
import { attempt } from './list.ts'
import { getProjectConfig, saveProjectConfig } from './project-config.ts'
import { MAX_TEXT_BYTES, toReadResult } from './read-result.ts'
import { globRemoteFolder } from './remote-glob.ts'
import { searchRemoteFolder } from './remote-search.ts'
import { pollFolders } from './remote-watch.ts'
import { unlessMissing, writeRemoteFile, type Content } from './remote-write.ts'
import { SftpSession } from './sftp-session.ts'
import {
  FileSystemError,
  type FileEntry,
  type FileSearchResult,
  type FileWatcher,
  type GlobOptions,
  type IFileSystem,
  type ImageResult,
  type ListOptions,
  type ListResult,
  type ProjectConfigResult,
  type ReadResult,
  type RemoveResult,
  type SearchOptions,
  type WatchOptions,
  type WriteResult,
} from './types.ts'

/** The most that one read holds in memory, whatever the caller asks for. */
const MAX_READ_SIZE = 100 * 1024 * 1024
const MAX_IMAGE_SIZE = 5 * 1024 * 1024

/** Copies to the given path, as on this machine. If that is an existing folder, `cp` alone would copy into it. */
const REFUSE_FOLDER = `if [ -d "$2" ]; then echo "Path is a directory: $2" >&2; exit 1; fi`
const COPY_FILE_SCRIPT = `${REFUSE_FOLDER}; cp "$1" "$2"`
const COPY_SCRIPT = `
  if [ -d "$1" ] && [ ! -L "$1" ]; then mkdir -p "$2" && cp -RPf "$1/." "$2/"
  else ${REFUSE_FOLDER}; mkdir -p "$(dirname "$2")" && cp -RPf "$1" "$2"; fi`

/**
 * Prints when a file was changed last, its size, and its first bytes. The time comes first, so that every later change
 * also changes it. Some systems have files without a size that never end.
 */
const READ_SCRIPT = `
  [ -f "$1" ] && { stat -Lc "%Y %s" "$1" || stat -Lf "%m %z" "$1"; } 2>/dev/null || exit
  if [ -s "$1" ]; then head -c "$2" "$1"; fi`
/** Somebody may put a pipe into the place of the file, which never ends either. */
const READ_TIMEOUT_MS = 10_000

export interface RemoteExecResult {
  stdout: string
  stderr: string
  /** -1 when the host sends none. */
  exitCode: number
}

/**
 * The files below a folder of an SSH host. Absolute paths inside it are accepted too. As on this machine, nothing is
 * changed where a link leads out of the folder.
 */
export class SshFileSystem implements IFileSystem {
  readonly #proxy: SshClientProxy
  readonly #context: SshExecutionContext
  readonly #root: string
  /** Queues writes by path. Otherwise texts that are written to one new file at once could mix. */
  readonly #inTurn = createTurns()
  /** Unfinished files of saves that lost the connection, to be removed over the next one. */
  readonly #leftovers = new Set<string>()

  constructor(proxy: SshClientProxy, root: string) {
    if (!root) throw new FileSystemError('Remote path is required', 'INVALID_PATH')
    this.#proxy = proxy
    this.#context = new SshExecutionContext(proxy)
    this.#root = posix.resolve('/', root.replaceAll('\\', '/'))
  }

  /** Runs a line in the person's shell on the host. */
  async exec(command: string): Promise<RemoteExecResult> {
    const { stdout, stderr, exitCode = -1 } = await this.#proxy.exec(command)
    return { stdout: stdout.trim(), stderr: stderr.trim(), exitCode }
  }

  /** Lists one level only, folders first. */
  async list(path = '', options: ListOptions = {}): Promise<ListResult> {
    const startedAt = performance.now()
    const { sftp, full } = await this.#locate(path)
    const pattern = attempt(() => new RegExp(options.filter ?? ''))
    const entries = (await sftp.readFolder(full))
      .filter(({ filename }) => (options.includeHidden || !filename.startsWith('.')) && pattern?.test(filename))
      .map(({ filename, attrs }) => toFileEntry(this.#relativePath(posix.join(full, filename)), attrs))
      .toSorted((a, b) => a.type.localeCompare(b.type) || a.path.localeCompare(b.path))
    const total = entries.length
    const durationMs = performance.now() - startedAt
    let truncateReason: ListResult['truncateReason']
    if (options.maxEntries && total > options.maxEntries) {
      entries.length = options.maxEntries
      truncateReason = 'maxEntries'
    }
    if (options.timeBudgetMs && durationMs > options.timeBudgetMs) truncateReason = 'timeBudget'
    return { entries, total, truncated: truncateReason !== undefined, truncateReason, durationMs }
  }

  async read(path: string, maxBytes = MAX_TEXT_BYTES): Promise<ReadResult> {
    const { sftp, full } = await this.#locate(path)
    const limit = Math.min(maxBytes, MAX_READ_SIZE)
    const [stats, text, real, root] = await Promise.all([
      sftp.stat(full),
      this.#readText(full, limit),
      sftp.realPath(full),
      sftp.realPath(this.#root),
    ])
    assertFile(stats, path)
    const result = text ?? (await this.#readBytes(sftp, full, stats, limit))
    return isWithin(real, root) ? result : { ...result, linkTarget: real }
  }

  /**
   * Reads a text in a single round trip, where the steps of SFTP take three. Returns undefined if that is not possible,
   * or if bytes may be missing.
   */
  async #readText(full: string, limit: number): Promise<ReadResult | undefined> {
    if (!this.#proxy.hasFreeShells) return undefined
    const args = ['-c', READ_SCRIPT, 'sh', full, String(limit)]
    const { stdout } = await this.#context.exec('sh', args, { timeout: READ_TIMEOUT_MS }).catch(() => ({ stdout: '' }))
    const [head = '', mtime, size] = /^(\d+) (\d+)\n/.exec(stdout) ?? []
    const bytes = Buffer.from(stdout.slice(head.length))
    // This character replaces all that is no text.
    const isExact = head !== '' && bytes.length === Math.min(Number(size), limit) && !stdout.includes('\uFFFD')
    return isExact ? toReadResult(bytes, { size: Number(size), mtime: Number(mtime) * 1000 }) : undefined
  }

  async #readBytes(sftp: SftpSession, full: string, stats: Stats, limit: number): Promise<ReadResult> {
    // The file may have been replaced by a longer one meanwhile, so the size of the opened file counts.
    const { bytes, size } = await sftp.readFile(full, Math.min(stats.size, limit))
    return toReadResult(bytes, { size, mtime: stats.mtime * 1000 })
  }

  async write(path: string, content: string): Promise<WriteResult> {
    const bytes = Buffer.from(content)
    await this.#write(path, { size: bytes.length, take: (start, end) => bytes.subarray(start, end) })
    return { success: true, bytesWritten: bytes.length }
  }

  async exists(path: string): Promise<boolean> {
    return (await this.stat(path).catch(() => undefined)) !== undefined
  }

  /** The returned entry has the given path. */
  async stat(path: string): Promise<FileEntry | undefined> {
    const { sftp, full } = await this.#locate(path)
    const stats = await sftp.stat(full).catch(unlessMissing)
    return stats && toFileEntry(path, stats)
  }

  async search(query: string, options: SearchOptions = {}): Promise<FileSearchResult> {
    try {
      return await searchRemoteFolder(this.#context, this.#root, query, options, full => this.#relativePath(full))
    } catch (error) {
      log.error('Failed to search', query, options, error)
      return { matches: [], total: 0, truncated: false, filesSearched: 0 }
    }
  }

  async remove(path: string, { recursive = false } = {}): Promise<RemoveResult> {
    const { sftp, full } = await this.#locateEntry(path)
    if (full === this.#root) return { success: false, error: 'The project folder itself cannot be removed' }
    try {
      // Removes a symbolic link itself, not its target.
      const stats = await sftp.lstat(full).catch(unlessMissing)
      if (!stats) return { success: false, error: `File not found: ${path}` }
      if (!stats.isDirectory()) await sftp.unlink(full)
      else if (recursive) await this.#context.exec('rm', ['-rf', full])
      else return { success: false, error: `Path is a directory: ${path}` }
      return { success: true }
    } catch (error) {
      return { success: false, error: errorMessage(error).trimEnd() }
    }
  }

  getProjectConfig(): Promise<ProjectConfigResult> {
    return getProjectConfig(this)
  }

  saveProjectConfig(content: string): Promise<ProjectConfigResult> {
    return saveProjectConfig(this, content)
  }

  async readImage(path: string): Promise<ImageResult> {
    const extension = extname(path).toLowerCase()
    if (!ALLOWED_IMAGE_EXTENSIONS.includes(extension))
      return { success: false, error: `Unsupported image format: ${extension}` }
    const { sftp, full } = await this.#locate(path)
    const stats = await sftp.stat(full)
    assertFile(stats, path)
    if (stats.size > MAX_IMAGE_SIZE)
      return { success: false, error: `Image too large: ${stats.size} bytes (max ${MAX_IMAGE_SIZE})` }
    if (stats.size === 0) return { success: false, error: 'Image file is empty' }
    const { bytes } = await sftp.readFile(full, stats.size)
    return toImageResult(bytes, extension)
  }

  async mkdir(path: string, { recursive = false } = {}): Promise<void> {
    const { sftp, full } = await this.#locateTarget(path)
    if (recursive) await this.#ensureFolder(sftp, full)
    else await sftp.mkdir(full)
  }

  async rename(oldPath: string, newPath: string): Promise<void> {
    const { sftp, full: source } = await this.#locateEntry(oldPath)
    const { full: target } = await this.#locateEntry(newPath)
    const isTaken = await sftp.lstat(target).catch(unlessMissing)
    if (!isTaken) await sftp.rename(source, target)
    // If only the letter case differs, the file at the new path may be the same one.
    else if (source.toLowerCase() === target.toLowerCase() && (await this.#isSameFile(source, target)))
      await sftp.replace(source, target)
    else throw alreadyExists(newPath)
  }

  async copyPath(source: string, destination: string): Promise<void> {
    const { full: from } = await this.#locate(source)
    const { full: to } = await this.#locateTarget(destination)
    if (isWithin(to, from)) throw new Error(`Failed to copy path: ${source} cannot be copied into itself`)
    await this.#run('Failed to copy path', COPY_SCRIPT, from, to)
  }

  async realPath(path: string): Promise<string> {
    const { sftp, full } = await this.#locate(path)
    try {
      // `realPath` does not fail for a missing file, but `stat` does.
      const [real] = await Promise.all([sftp.realPath(full), sftp.stat(full)])
      return real
    } catch (error) {
      throw new Error(`realpath failed: ${errorMessage(error)}`, { cause: error })
    }
  }

  /** Returns an empty list when the host can't be reached. */
  async glob(pattern: string, { cwd = '', dot }: GlobOptions = {}): Promise<string[]> {
    const { full: folder } = await this.#locate(cwd)
    this.resolveRemotePath(posix.resolve(folder, pattern))
    return globRemoteFolder(this.#context, folder, pattern, { dot }).catch(() => [])
  }

  async copyFile(source: string, destination: string): Promise<void> {
    const { full: from } = await this.#locate(source)
    const { full: to } = await this.#locateTarget(destination)
    await this.#run('Failed to copy file', COPY_FILE_SCRIPT, from, to)
  }

  /** Reports new and deleted entries in the folders given to `update`, but no changes of content. */
  watch(callback: (events: WatchEvent[]) => void, { debounceMs = 4000 }: WatchOptions = {}): FileWatcher {
    const list = async (folder: string) => (await this.list(folder, { includeHidden: true })).entries
    return pollFolders(list, callback, debounceMs)
  }

  async copyLocalFile(sourcePath: string, destination: string): Promise<void> {
    const file = await open(sourcePath)
    try {
      const { size } = await file.stat()
      const take = async (start: number, end: number) => {
        const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(end - start), 0, end - start, start)
        if (bytesRead < end - start) throw new Error(`${sourcePath} was changed while it was copied`)
        return buffer
      }
      await this.#write(destination, { size, take })
    } finally {
      await file.close()
    }
  }

  /** The full path of `path`, which never leads out of the root. */
  resolveRemotePath(path: string): string {
    const full = posix.resolve(this.#root, path)
    if (isWithin(full, this.#root)) return full
    throw new FileSystemError('Path traversal detected: path escapes base directory', 'PATH_ESCAPE', path)
  }

  /** Resolves a path. One that leads out of the root is refused before anything is sent to the host. */
  async #locate(path: string): Promise<{ sftp: SftpSession; full: string }> {
    const full = this.resolveRemotePath(path.replaceAll(sep, '/'))
    const literal = this.resolveRemotePath(path)
    const sftp = new SftpSession(await this.#proxy.getSftp())
    for (const leftover of this.#leftovers) {
      this.#leftovers.delete(leftover)
      void sftp.unlink(leftover).catch(() => {})
    }
    // On Windows "\" separates names, but it may also be part of a name on the host, and such a file comes first.
    const isOneName = literal !== full && (await sftp.lstat(literal).catch(unlessMissing)) !== undefined
    return { sftp, full: isOneName ? literal : full }
  }

  /** Resolves the path of a file that is about to be written. Throws if a link leads it out of the root. */
  async #locateTarget(path: string): Promise<{ sftp: SftpSession; full: string }> {
    const located = await this.#locate(path)
    await this.#assertInside(located.sftp, path, located.full)
    return located
  }

  /** Resolves the path of an entry that is moved or removed. A link is not followed. */
  async #locateEntry(path: string): Promise<{ sftp: SftpSession; full: string }> {
    const located = await this.#locate(path)
    if (located.full !== this.#root) await this.#assertInside(located.sftp, path, posix.dirname(located.full))
    return located
  }

  /** Returns the real path. */
  async #assertInside(sftp: SftpSession, path: string, full: string): Promise<string> {
    if (this.#root === '/') return realTarget(sftp, full)
    const [real = '', root = ''] = await Promise.all([full, this.#root].map(each => realTarget(sftp, each)))
    if (!isWithin(real, root) || leadsIntoGit(path, real.slice(root.length))) throw leadsOut(path, real)
    return real
  }

  async #write(path: string, content: Content): Promise<void> {
    await this.#inTurn(this.resolveRemotePath(path), async () => {
      const { sftp, full } = await this.#locate(path)
      const write = async () => {
        const [real, stats] = await Promise.all([
          this.#assertInside(sftp, path, full),
          sftp.stat(full).catch(unlessMissing),
        ])
        await writeRemoteFile(sftp, { path, real, stats }, content, this.#leftovers)
      }
      try {
        await write()
      } catch (error) {
        unlessMissing(error)
        await this.#ensureFolder(sftp, posix.dirname(full))
        await write()
      }
    }).catch((error: unknown) => {
      // OpenSSH says no more than this.
      if (errorMessage(error) !== 'Filesystem error: Failure') throw error
      const message = `The host could not write ${path}. Its disk may be full or read-only.`
      throw new FileSystemError(message, 'UNKNOWN', path)
    })
  }

  /** Creates the folder and its missing parents below the root. Others may be creating the same ones. */
  async #ensureFolder(sftp: SftpSession, folder: string): Promise<void> {
    const make = () =>
      sftp.mkdir(folder).catch(async (error: unknown) => {
        // Hosts do not report that a folder exists already.
        const there = await sftp.stat(folder).catch(unlessMissing)
        if (!there) throw error
        if (!there.isDirectory()) throw alreadyExists(folder)
      })
    try {
      await make()
    } catch (error) {
      unlessMissing(error)
      if (folder === this.#root) throw error
      await this.#ensureFolder(sftp, posix.dirname(folder))
      await make()
    }
  }

  async #isSameFile(path: string, other: string): Promise<boolean> {
    return this.#context.exec('test', [path, '-ef', other]).then(
      () => true,
      () => false,
    )
  }

  async #run(failure: string, script: string, ...args: string[]): Promise<void> {
    try {
      await this.#context.exec('sh', ['-c', script, 'sh', ...args])
    } catch (error) {
      throw new Error(`${failure}: ${errorMessage(error).trimEnd()}`, { cause: error })
    }
  }

  #relativePath(full: string): string {
    if (full === this.#root) return ''
    return this.#root === '/' ? full : full.slice(this.#root.length + 1)
  }
}

/** The real path of a file, which need not exist yet. */
async function realTarget(sftp: SftpSession, path: string): Promise<string> {
  const real = await sftp.realPath(path).catch(unlessMissing)
  return real ?? posix.join(await realTarget(sftp, posix.dirname(path)), posix.basename(path))
}

function toFileEntry(path: string, stats: Stats): FileEntry {
  return {
    path,
    type: stats.isDirectory() ? 'dir' : 'file',
    size: stats.size,
    mtime: stats.mtime * 1000,
    // SFTP does not send the time of the last change of status.
    ctime: stats.atime * 1000,
    mode: stats.mode,
  }
}

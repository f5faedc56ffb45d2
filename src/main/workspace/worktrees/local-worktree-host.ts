import { execFile } from 'node:child_process'
import { readdirSync, type Dirent } from 'node:fs'
import { appendFile, copyFile, readFile, realpath, rename, rm, stat } from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, normalize, resolve } from 'node:path'
import { promisify } from 'node:util'

import { errorMessage } from '#shared/error-message.ts'

import { whenFree } from '../../core/busy-files/index.ts'
import {
  FileSystemError,
  globFolder,
  isPathInsideRoot,
  LocalFileSystem,
  orMissing,
  realEntry,
  realTarget,
  TimeSlices,
  makeFolders,
  type FileEntry,
  type RemoveResult,
} from '../../host/fs/index.ts'
import type { WorktreeHost } from './worktree-host.ts'

const RETRIES = { maxRetries: 3, retryDelay: 100 }

/**
 * Deletes a folder in a process of its own. In this one, the tens of thousands of files of a large repository would
 * delay everything else for seconds.
 */
async function removeFolder(path: string): Promise<void> {
  const options = JSON.stringify({ recursive: true, ...RETRIES })
  const remove = `require('node:fs').rmSync(process.argv[1], ${options})`
  const script = `try { ${remove} } catch (error) { console.error(error.message); process.exitCode = 1 }`
  await promisify(execFile)(process.execPath, ['--eval', script, path]).catch((error: { stderr?: string }) => {
    throw error.stderr ? new Error(error.stderr.trim()) : error
  })
}

/**
 * Gives access to files of this machine, but only in a few folders. No branch name, pattern or link leads out of them.
 */
export class LocalWorktreeHost implements WorktreeHost {
  readonly machine = 'local'
  #roots: string[]

  private constructor(roots: string[]) {
    this.#roots = roots
  }

  static async create({ allowedRoots }: { allowedRoots: string[] }): Promise<LocalWorktreeHost> {
    if (allowedRoots.length === 0) {
      throw new FileSystemError('At least one allowed root is required', 'INVALID_PATH')
    }
    return new LocalWorktreeHost(await Promise.all(allowedRoots.map(root => realpath(resolve(root)))))
  }

  /** Gives access to more folders. They need not exist, since their disk may be missing. */
  async allow(folders: string[]): Promise<void> {
    const roots = await Promise.all(folders.map(folder => realTarget(resolve(folder)).catch(() => [])))
    this.#roots = [...new Set([...this.#roots, ...roots.flat()])]
  }

  async existsAbsolute(path: string): Promise<boolean> {
    return (await orMissing(this.#existing(path))) !== undefined
  }

  async mkdirAbsolute(folder: string): Promise<void> {
    await makeFolders(await this.#target(folder))
  }

  async removeAbsolute(path: string, { recursive = false } = {}): Promise<RemoveResult> {
    try {
      const entry = await this.#entry(path)
      await (recursive ? removeFolder(entry) : rm(entry, RETRIES))
      return { success: true }
    } catch (error) {
      return { success: false, error: errorMessage(error) }
    }
  }

  async renameAbsolute(from: string, to: string): Promise<void> {
    const [source, target] = [await this.#entry(from), await this.#entry(to)]
    await whenFree(() => rename(source, target))
  }

  realPathAbsolute(path: string): Promise<string> {
    return this.#target(path)
  }

  async globAbsolute(pattern: string, { cwd, dot }: { cwd: string; dot?: boolean }): Promise<string[]> {
    return globFolder(await this.#existing(cwd), pattern, { dot })
  }

  async copyFilesAbsolute(paths: string[], { from, to }: { from: string; to: string }): Promise<void> {
    const failures: unknown[] = []
    for (const path of paths) {
      try {
        const target = await this.#target(join(to, path))
        if (path.includes('/')) await makeFolders(dirname(target))
        await copyFile(await this.#existing(join(from, path)), target)
      } catch (error) {
        failures.push(error)
      }
    }
    if (failures.length > 0) throw new AggregateError(failures, failures.map(errorMessage).join('\n'))
  }

  async statAbsolute(path: string): Promise<FileEntry | undefined> {
    const real = await orMissing(this.#existing(path))
    const info = real && (await orMissing(stat(real)))
    if (!info) return undefined
    const { size, mtimeMs: mtime, ctimeMs: ctime, mode } = info
    return { path: real, type: info.isDirectory() ? 'dir' : 'file', size, mtime, ctime, mode }
  }

  async workingCopiesIn(folder: string): Promise<string[]> {
    const found: string[] = []
    const slices = new TimeSlices()
    const top = await this.#target(folder)
    const pending = [top]
    for (const path of pending) {
      if (slices.isOver) await slices.pause()
      const entries = readFolder(path)
      const isWorkingCopy = entries.some(entry => entry.name === '.git')
      if (isWorkingCopy) found.push(path)
      if (isWorkingCopy && path !== top) continue
      for (const entry of entries)
        if (entry.isDirectory() && entry.name !== '.git') pending.push(join(path, entry.name))
    }
    return found
  }

  async replaceAbsolute(file: string, text: string): Promise<void> {
    const target = await this.#target(file)
    await new LocalFileSystem(dirname(target)).write(basename(target), text)
  }

  async readLinesAbsolute(file: string): Promise<string[]> {
    const text = await orMissing(readFile(await this.#target(file), 'utf8'))
    return text ? text.split(/\r?\n/) : []
  }

  async addLinesAbsolute(file: string, lines: string[]): Promise<void> {
    const target = await this.#target(file)
    const text = (await orMissing(readFile(target, 'utf8'))) ?? ''
    const known = new Set(text.split(/\r?\n/))
    const missing = lines.filter(line => !known.has(line))
    if (missing.length === 0) return
    await makeFolders(dirname(target))
    const separator = text === '' || text.endsWith('\n') ? '' : '\n'
    await appendFile(target, `${separator}${missing.join('\n')}\n`)
  }

  /** The real path of an existing file. Throws if it is outside of the roots. */
  async #existing(input: string): Promise<string> {
    return this.#confined(input, await realpath(absolute(input)))
  }

  /** The real path of something that need not exist yet. Throws if it is outside of the roots. */
  async #target(input: string): Promise<string> {
    return this.#confined(input, await realTarget(absolute(input)))
  }

  /** The real path of an entry, without following it if it is a link. Throws for one of the roots. */
  async #entry(input: string): Promise<string> {
    const entry = this.#confined(input, await realEntry(absolute(input)))
    if (this.#roots.includes(entry))
      throw new FileSystemError(`Path is an allowed root: ${input}`, 'PATH_ESCAPE', input)
    return entry
  }

  #confined(input: string, real: string): string {
    if (this.#roots.some(root => isPathInsideRoot(real, root))) return real
    throw new FileSystemError(`Path outside allowed roots: ${input}`, 'PATH_ESCAPE', input)
  }
}

function absolute(input: string): string {
  if (!isAbsolute(input)) throw new FileSystemError(`Expected absolute path: ${input}`, 'INVALID_PATH', input)
  return normalize(input)
}

/** Returns nothing for a folder that was deleted meanwhile. */
function readFolder(path: string): Dirent[] {
  try {
    return readdirSync(path, { withFileTypes: true })
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT' || code === 'ENOTDIR') return []
    throw error
  }
}

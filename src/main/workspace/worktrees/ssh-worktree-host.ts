import { posix } from 'node:path'

import type { IExecutionContext } from '../../host/exec/index.ts'
import {
  FileSystemError,
  globRemoteFolder,
  unlessMissing,
  type FileEntry,
  type IFileSystem,
  type RemoveResult,
} from '../../host/fs/index.ts'
import { inBatches } from '../git/index.ts'
import type { WorktreeHost } from './worktree-host.ts'

/** Uses only built-in commands of the shell, since a folder can contain tens of thousands of others. */
const FIND_WORKING_COPIES = `
walk() {
  for folder in "$1"/*/ "$1"/.[!.]*/ "$1"/..?*/; do
    folder=\${folder%/}
    if [ ! -d "$folder" ] || [ -L "$folder" ] || [ "\${folder##*/}" = .git ]; then continue; fi
    if [ -e "$folder/.git" ]; then printf '%s\\0' "$folder"; else walk "$folder"; fi
  done
}
cd -P "$1" || exit
if [ -e .git ]; then printf '%s\\0' "$PWD"; fi
walk "$PWD"`

/** If there is a folder in the place of a file, `cp` alone would copy into it. */
const COPY_FILES = `
from=$1 to=$2 failed=0; shift 2
for file; do
  if [ -d "$to/$file" ]; then echo "$to/$file is a folder" >&2; failed=1; continue; fi
  case $file in */*) mkdir -p "$to/\${file%/*}";; esac && cp "$from/$file" "$to/$file" || failed=1
done
exit $failed`

/** The empty pattern is for BusyBox, whose `grep` finds no missing lines when the list is empty. */
const ADD_LINES = `
list=$1; shift
known=$list; [ -e "$list" ] || known=/dev/null
missing=$(printf '%s\\n' "$@" | LC_ALL=C grep -vxF -e '' -f "$known") || [ $? = 1 ] || exit
[ "$missing" ] || exit 0
mkdir -p "\${list%/*}" || exit
if [ "$(tail -c 1 "$known")" ]; then echo >>"$list"; fi
printf '%s\\n' "$missing" >>"$list"`

const MAX_LIST_BYTES = 16 * 1024 * 1024

/** Accesses files of an SSH host through a file system with "/" as its root. */
export class SshWorktreeHost implements WorktreeHost {
  readonly machine: string
  readonly #fs: IFileSystem
  readonly #ctx: IExecutionContext

  constructor(rootFs: IFileSystem, ctx: IExecutionContext, connectionId: string) {
    this.machine = `ssh:${connectionId}`
    this.#fs = rootFs
    this.#ctx = ctx
  }

  async existsAbsolute(path: string): Promise<boolean> {
    // The file system's `exists` would return false for a broken connection too.
    return (await this.#fs.stat(absolute(path))) !== undefined
  }

  async mkdirAbsolute(folder: string): Promise<void> {
    await this.#ctx.exec('mkdir', ['-p', '--', absolute(folder)])
  }

  async removeAbsolute(path: string, options: { recursive?: boolean } = {}): Promise<RemoveResult> {
    if (!this.#fs.remove) return { success: false, error: 'This file system removes nothing' }
    return this.#fs.remove(absolute(path), options)
  }

  async renameAbsolute(from: string, to: string): Promise<void> {
    await this.#fs.rename(absolute(from), absolute(to))
  }

  async realPathAbsolute(path: string): Promise<string> {
    // All folders around it are asked for at once, since a distant host takes long to answer.
    const around = withParents(absolute(path))
    const found = await Promise.allSettled(around.map(folder => this.#fs.realPath(folder)))
    for (const [index, answer] of found.entries()) {
      if (answer.status === 'fulfilled') return posix.join(answer.value, posix.relative(around[index]!, path))
      if (!isMissing(answer.reason)) throw answer.reason
    }
    return path
  }

  async globAbsolute(pattern: string, { cwd, dot }: { cwd: string; dot?: boolean }): Promise<string[]> {
    // The file system's `glob` would find nothing on a broken connection, and work could be overlooked.
    return globRemoteFolder(this.#ctx, absolute(cwd), pattern, { dot })
  }

  async copyFilesAbsolute(paths: string[], { from, to }: { from: string; to: string }): Promise<void> {
    const script = ['-c', COPY_FILES, 'sh', absolute(from), absolute(to)]
    for (const batch of inBatches(paths)) await this.#ctx.exec('sh', [...script, ...batch])
  }

  async statAbsolute(path: string): Promise<FileEntry | undefined> {
    return this.#fs.stat(absolute(path))
  }

  async workingCopiesIn(folder: string): Promise<string[]> {
    try {
      const { stdout } = await this.#ctx.exec('sh', ['-c', FIND_WORKING_COPIES, 'sh', absolute(folder)])
      return stdout.split('\0').filter(path => path !== '')
    } catch (error) {
      if (await this.existsAbsolute(folder)) throw error
      return []
    }
  }

  async replaceAbsolute(file: string, text: string): Promise<void> {
    await this.#fs.write(absolute(file), text)
  }

  async readLinesAbsolute(file: string): Promise<string[]> {
    const list = await this.#fs.read(absolute(file), MAX_LIST_BYTES).catch(unlessMissing)
    return list ? list.content.split(/\r?\n/) : []
  }

  async addLinesAbsolute(file: string, lines: string[]): Promise<void> {
    for (const batch of inBatches(lines)) await this.#ctx.exec('sh', ['-c', ADD_LINES, 'sh', absolute(file), ...batch])
  }
}

/** `/a/b` → `/a/b`, `/a`, `/` */
function withParents(path: string): string[] {
  const parent = posix.dirname(path)
  return parent === path ? [path] : [path, ...withParents(parent)]
}

function isMissing(error: unknown): boolean {
  const { cause } = error as Error
  return cause instanceof FileSystemError && cause.code === 'NOT_FOUND'
}

function absolute(path: string): string {
  if (posix.isAbsolute(path)) return path
  throw new FileSystemError(`Expected absolute POSIX path: ${path}`, 'INVALID_PATH', path)
}

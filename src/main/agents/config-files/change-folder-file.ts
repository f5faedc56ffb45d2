import { join } from 'node:path'

import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import { inTurn } from './in-turn.ts'
import { isTracked } from './is-tracked.ts'

/** The files are read into memory. No real configuration is longer. */
const MAX_FILE_BYTES = 16 * 1024 * 1024

/** Runs `write` so that the written files do not count as somebody's work in the folder. */
export type WriteOwnFiles = <T>(paths: string[], write: () => Promise<T>) => Promise<T>

/** A worktree, with the file system whose root it is. */
export interface ConfigFolder {
  files: IFileSystem
  ctx: IExecutionContext
  writeOwnFiles?: WriteOwnFiles
}

interface Options {
  /** Leaves a file as it is if git tracks it. */
  keepTracked?: boolean
  /** Runs before the file is written, also if its text stays the same. */
  prepare?: () => Promise<unknown>
}

/**
 * Changes a configuration file in a worktree. `change` gets its text, which is empty for a missing file, and returns the
 * new one, or undefined to delete the file. Throws when the file cannot be read, parsed or written.
 */
export async function changeFolderFile(
  { files, ctx, writeOwnFiles = (_, write) => write() }: ConfigFolder,
  path: string,
  change: (text: string) => string | undefined | Promise<string | undefined>,
  { keepTracked = false, prepare }: Options = {},
): Promise<void> {
  const root = await files.realPath('')
  // Other tasks may work in the same folder.
  await inTurn(join(root, path), async () => {
    for (let isDone = false; !isDone;) {
      const old = await readFile(files, path)
      const text = await change(old)
      if (text !== old && keepTracked && (await isTracked(ctx, root, path))) return
      await prepare?.()
      if (text === old) return
      const replace = async () => {
        // Running agents write their files too, for example when the person allows them a command for good.
        if ((await readFile(files, path)) !== old) return false
        await (text === undefined ? files.remove?.(path) : files.write(path, text))
        return true
      }
      isDone = await (text === undefined ? replace() : writeOwnFiles([path], replace))
    }
  })
}

async function readFile(files: IFileSystem, path: string): Promise<string> {
  if (!(await files.exists(path))) return ''
  const { content, lossy } = await files.read(path, MAX_FILE_BYTES)
  if (lossy) throw new Error(`${path} is too long or no text`)
  return content
}

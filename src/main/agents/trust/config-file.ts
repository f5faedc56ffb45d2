import type { IExecutionContext } from '../../host/exec/index.ts'
import { FileSystemError, type IFileSystem } from '../../host/fs/index.ts'
import { readText, replaceFile } from '../config-files/index.ts'

/** A configuration file on this machine or on a host. */
export interface ConfigFile {
  /** Returns undefined when there is no such file. */
  read(): Promise<string | undefined>
  /** Replaces the whole file, unless `isWanted` returns false right before. Returns whether it did. */
  replace(text: string, isWanted: () => Promise<boolean>): Promise<boolean>
}

export type RemoteFiles = Pick<IFileSystem, 'read' | 'write' | 'realPath'>

/** A longer file on a host is left unchanged. */
const CLAUDE_CONFIG_MAX_BYTES = 2 * 1024 * 1024

export function localConfig(path: string): ConfigFile {
  return {
    read: () => readText(path),
    replace: (text, isWanted) => replaceFile(path, text, isWanted),
  }
}

export function remoteConfig(path: string, files: RemoteFiles, ctx: IExecutionContext): ConfigFile {
  return {
    async read() {
      try {
        const { content, lossy } = await files.read(path, CLAUDE_CONFIG_MAX_BYTES)
        if (lossy) throw new Error(`${path} is too long or no text`)
        return content
      } catch (error) {
        if (error instanceof FileSystemError && error.code === 'NOT_FOUND') return undefined
        throw error
      }
    },
    async replace(text, isWanted) {
      // Creates a missing file that only its owner can read, since it will hold credentials.
      await ctx.exec('sh', ['-c', 'umask 077; [ -e "$1" ] || echo "{}" > "$1"', 'sh', path])
      if (!(await isWanted())) return false
      await files.write(path, text)
      return true
    },
  }
}

import { realpath, stat } from 'node:fs/promises'
import nodePath, { posix } from 'node:path'

import type { IExecutionContext } from '../../host/exec/index.ts'
import { orMissing } from '../../host/fs/index.ts'
import type { GitRunner } from '../git/index.ts'
import type { WorktreeHost } from './worktree-host.ts'

/** What is needed to work with a project's repository and the files around it. */
export interface Tools {
  /** For all commands but git. */
  ctx: Pick<IExecutionContext, 'exec' | 'supportsLocalSpawn'>
  git: GitRunner
  files: FileLookup
  host: WorktreeHost
  /** Whether nothing that a stranger has put into this folder may run. All links in its path are resolved. */
  isHeldBack: (folder: string) => boolean
}

/** Reads file information on a project's machine. It changes nothing, so any path is allowed. */
export interface FileLookup {
  /** The path rules of that machine. */
  paths: typeof posix
  exists(path: string): Promise<boolean>
  /** The path with all links resolved. The last parts of it need not exist yet. */
  realPath(path: string): Promise<string>
}

export function createFileLookup(host: WorktreeHost, isLocal: boolean): FileLookup {
  if (!isLocal) {
    return { paths: posix, exists: path => host.existsAbsolute(path), realPath: path => host.realPathAbsolute(path) }
  }
  const realPath = async (path: string): Promise<string> => {
    const parent = nodePath.dirname(path)
    if (parent === path) return path
    return (await orMissing(realpath(path))) ?? nodePath.join(await realPath(parent), nodePath.basename(path))
  }
  return { paths: nodePath, exists: async path => (await orMissing(stat(path))) !== undefined, realPath }
}

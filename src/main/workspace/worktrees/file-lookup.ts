import { realpath, stat } from 'node:fs/promises'
import nodePath, { posix } from 'node:path'

import type { IExecutionContext } from '../../host/exec/index.ts'
import { orMissing } from '../../host/fs/index.ts'
import type { GitRunner } from '../git/index.ts'
import type { WorktreeHost } from './worktree-host.ts'

/** The ways to a project's repository and the files around it. */
export interface Tools {
  /** For all commands but git. */
  ctx: Pick<IExecutionContext, 'exec'>
  git: GitRunner
  files: FileLookup
  host: WorktreeHost
}

/** Questions about the files of a project's machine. Nothing is changed, so they may go anywhere. */
export interface FileLookup {
  /** The path rules of that machine. */
  paths: typeof posix
  exists(path: string): Promise<boolean>
  /** With all links resolved, also for a path of which the end does not exist yet. */
  realPath(path: string): Promise<string>
}

export function createFileLookup(host: WorktreeHost, isLocal: boolean): FileLookup {
  const paths = isLocal ? nodePath : posix
  const exists = async (path: string) =>
    isLocal ? (await orMissing(stat(path))) !== undefined : host.existsAbsolute(path)
  const existingRealPath = async (path: string) => {
    if (isLocal) return orMissing(realpath(path))
    return (await host.existsAbsolute(path)) ? host.realPathAbsolute(path) : undefined
  }
  const realPath = async (path: string): Promise<string> => {
    const parent = paths.dirname(path)
    if (parent === path) return path
    return (await existingRealPath(path)) ?? paths.join(await realPath(parent), paths.basename(path))
  }
  return { paths, exists, realPath }
}

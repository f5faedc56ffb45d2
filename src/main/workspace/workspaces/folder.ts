import {
  GitHubAuthExecutionContext,
  LocalExecutionContext,
  SshExecutionContext,
  type ContextPlace,
  type IExecutionContext,
} from '../../host/exec/index.ts'
import { LocalFileSystem, SshFileSystem, type IFileSystem } from '../../host/fs/index.ts'
import { sshConnectionManager, type SshClientProxy } from '../../host/ssh/index.ts'
import { GitService } from '../git/index.ts'
import { getGitHubToken } from './github-token.ts'

/** The machine that a folder is on. */
export type WorkspaceType = { kind: 'local' } | { kind: 'ssh'; proxy: SshClientProxy; connectionId: string }

/** The host of a connection, to which this connects if necessary. Without a connection, this machine. */
export async function reachMachine(connectionId: string | undefined): Promise<WorkspaceType> {
  if (!connectionId) return { kind: 'local' }
  return { kind: 'ssh', proxy: await sshConnectionManager.connect(connectionId), connectionId }
}

/** The services for one folder. */
export interface Folder {
  ctx: IExecutionContext
  /** `ctx` with the person's token for GitHub. */
  authCtx: IExecutionContext
  fs: IFileSystem
  git: GitService
}

/** For commands that must also work when the folder does not exist. */
export function openMachine(type: WorkspaceType): IExecutionContext {
  return type.kind === 'local' ? new LocalExecutionContext() : new SshExecutionContext(type.proxy)
}

export function openFolder(type: WorkspaceType, path: string, hooks: Omit<ContextPlace, 'root'> = {}): Folder {
  const isLocal = type.kind === 'local'
  const place = { root: path, ...hooks }
  const ctx = isLocal ? new LocalExecutionContext(place) : new SshExecutionContext(type.proxy, place)
  const authCtx = new GitHubAuthExecutionContext(ctx, getGitHubToken)
  const fs = isLocal ? new LocalFileSystem(path) : new SshFileSystem(type.proxy, path)
  return { ctx, authCtx, fs, git: new GitService(ctx, authCtx, fs) }
}

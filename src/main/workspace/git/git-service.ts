import {
  DEFAULT_REMOTE_NAME,
  type BranchInfo,
  type CreateBranchError,
  type DeleteBranchError,
  type FileChange,
  type FullGitStatus,
  type GitRemote,
  type HeadState,
  type RenameBranchError,
} from '../../../shared/git.ts'
import type { Result } from '../../../shared/result.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import * as branches from './branches.ts'
import { detectRepository, type RepositoryDetection } from './detection.ts'
import * as remotes from './remotes.ts'
import { createGitRunner, type GitRunner } from './runner.ts'
import * as staging from './staging.ts'
import { mergeChanges, readFullStatus, TooManyFilesChangedError } from './status.ts'

/** What can be done with one working copy, here or on an SSH host. */
export class GitService {
  readonly #ctx: IExecutionContext
  readonly #fs: IFileSystem
  readonly #git: GitRunner
  /** For what reaches a remote. */
  readonly #authGit: GitRunner
  readonly #defaultBranches = new Map<string, string>()
  #statusInFlight: Promise<FullGitStatus> | undefined

  /** `authCtx` is `ctx` with the person's credentials for the code host. */
  constructor(ctx: IExecutionContext, authCtx: IExecutionContext, fs: IFileSystem) {
    this.#ctx = ctx
    this.#fs = fs
    this.#git = createGitRunner(ctx)
    this.#authGit = createGitRunner(authCtx)
  }

  get #folder(): string {
    return this.#ctx.root ?? ''
  }

  // Status and staging

  /** Callers at the same time share one reading. Throws a `TooManyFilesChangedError` beyond 10,000 entries. */
  getFullStatus(): Promise<FullGitStatus> {
    this.#statusInFlight ??= readFullStatus(this.#git, this.#ctx, this.#fs).finally(() => {
      this.#statusInFlight = undefined
    })
    return this.#statusInFlight
  }

  async getStatus(): Promise<{ changes: FileChange[]; currentBranch: string | null }> {
    const status = await this.getFullStatus()
    return { changes: mergeChanges(status), currentBranch: status.currentBranch }
  }

  async getStagedChanges(): Promise<{ changes: FileChange[]; totalAdded: number; totalDeleted: number }> {
    const { staged, totalAdded, totalDeleted } = await this.#statusOrNone()
    return { changes: staged, totalAdded, totalDeleted }
  }

  async getUnstagedChanges(): Promise<{ changes: FileChange[] }> {
    return { changes: (await this.#statusOrNone()).unstaged }
  }

  /** With too many changes to list there are none to show. */
  async #statusOrNone(): Promise<Omit<FullGitStatus, 'currentBranch'>> {
    try {
      return await this.getFullStatus()
    } catch (error) {
      if (error instanceof TooManyFilesChangedError) return { staged: [], unstaged: [], totalAdded: 0, totalDeleted: 0 }
      throw error
    }
  }

  stageFiles(paths: string[]): Promise<void> {
    return staging.stageFiles(this.#git, paths)
  }

  stageAllFiles(): Promise<void> {
    return staging.stageAllFiles(this.#git)
  }

  unstageFiles(paths: string[]): Promise<void> {
    return staging.unstageFiles(this.#git, paths)
  }

  unstageAllFiles(): Promise<void> {
    return staging.unstageAllFiles(this.#git)
  }

  revertFiles(paths: string[]): Promise<void> {
    return staging.revertFiles(this.#git, paths)
  }

  revertAllFiles(): Promise<void> {
    return staging.revertAllFiles(this.#git)
  }

  // Branches, remotes and references

  getCurrentBranch(): Promise<string | null> {
    return branches.readCurrentBranch(this.#git)
  }

  getHeadState(): Promise<HeadState> {
    return branches.readHeadState(this.#git)
  }

  getWorktreeGitDir(): Promise<string> {
    return branches.readWorktreeGitDir(this.#git, this.#folder)
  }

  getBranches(): Promise<BranchInfo[]> {
    return branches.readBranches(this.#git)
  }

  createBranch(
    name: string,
    from: string,
    syncWithRemote = true,
    remote = DEFAULT_REMOTE_NAME,
  ): Promise<Result<undefined, CreateBranchError>> {
    const source = { name, from, remote: syncWithRemote ? remote : undefined }
    return branches.createBranch(this.#git, this.#authGit, source)
  }

  renameBranch(oldBranch: string, newBranch: string): Promise<Result<{ remotePushed: boolean }, RenameBranchError>> {
    return branches.renameBranch(this.#git, this.#authGit, oldBranch, newBranch)
  }

  deleteBranch(branch: string, force = true): Promise<Result<undefined, DeleteBranchError>> {
    return branches.deleteBranch(this.#git, branch, force)
  }

  getRemotes(): Promise<GitRemote[]> {
    return remotes.readRemotes(this.#git)
  }

  addRemote(name: string, url: string): Promise<void> {
    return remotes.addRemote(this.#git, name, url)
  }

  async getDefaultBranch(remote = DEFAULT_REMOTE_NAME): Promise<string> {
    const known = (await remotes.knownDefaultBranch(this.#git, remote)) ?? this.#defaultBranches.get(remote)
    if (known !== undefined) return known
    const answer = await remotes.askDefaultBranch(this.#authGit, remote).catch(() => undefined)
    if (answer === undefined) return remotes.guessDefaultBranch(this.#git)
    // Every branch list needs it: the remote is asked once.
    this.#defaultBranches.set(remote, answer)
    return answer
  }

  detectInfo(): Promise<RepositoryDetection> {
    return detectRepository(this.#git, this.#authGit, this.#folder)
  }

  async initRepository(): Promise<void> {
    await this.#git(['init'])
  }
}

import type { FetchError, RemoteState } from '#shared/git.ts'
import type { Project } from '#shared/projects.ts'
import type { Result } from '#shared/result.ts'

import { KV } from '../../core/kv/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import type { GitService } from '../git/index.ts'
import type { ProjectSettingsProvider } from '../project-config/index.ts'
import { GitFetchService, GitRepositoryService } from '../repository/index.ts'
import { findOccupant, isHeldBackFolder } from '../tasks/index.ts'
import { hasGitHubToken, type Folder, type OpenProject, type WorkspaceType } from '../workspaces/index.ts'
import { WorktreeService, type FolderSet, type WorktreeHost } from '../worktrees/index.ts'

interface Parts {
  project: Project
  type: WorkspaceType
  /** The main checkout. */
  folder: Folder
  settings: ProjectSettingsProvider
  /** Reads from the settings where new worktrees go, and returns that folder and those with earlier ones. */
  findPools: () => Promise<string[]>
  worktreePools: string[]
  worktreeHost: WorktreeHost
}

const unused = new KV<Record<string, true>>('unused-worktrees')

/** Stored, since people also restart the program when a connection was lost. */
function unusedWorktrees({ machine }: WorktreeHost): FolderSet {
  const keyOf = (folder: string) => `${machine}:${folder}`
  return {
    has: folder => unused.get(keyOf(folder)) !== null,
    add: folder => unused.set(keyOf(folder), true),
    delete: folder => unused.del(keyOf(folder)),
  }
}

/** An open project with its services, on this machine or on an SSH host. */
export class ProjectProvider implements OpenProject {
  readonly type: 'local' | 'ssh'
  readonly projectId: string
  readonly repoPath: string
  readonly baseRef: string
  readonly ctx: IExecutionContext
  readonly fs: IFileSystem
  readonly settings: ProjectSettingsProvider
  readonly repository: GitRepositoryService
  readonly worktreeService: WorktreeService
  readonly gitFetchService: GitFetchService
  readonly defaultWorkspaceType: WorkspaceType
  readonly #git: GitService
  readonly #findPools: Parts['findPools']
  #isClosing = false

  /** Starts to fetch at once. `dispose` ends that. */
  constructor({ project, type, folder, settings, findPools, worktreePools, worktreeHost: host }: Parts) {
    const { id: projectId, path: repoPath, baseRef } = project
    const { ctx, authCtx, fs, git } = folder
    this.type = type.kind
    this.projectId = projectId
    this.repoPath = repoPath
    this.baseRef = baseRef
    this.ctx = ctx
    this.fs = fs
    this.settings = settings
    this.defaultWorkspaceType = type
    this.#git = git
    this.#findPools = findPools
    this.repository = new GitRepositoryService(git, settings)
    const worktrees = {
      worktreePools,
      projectId,
      repoPath,
      projectSettings: settings,
      ctx,
      authCtx,
      host,
      findOccupant,
      isHeldBack: isHeldBackFolder,
      unused: unusedWorktrees(host),
    }
    this.worktreeService = new WorktreeService(worktrees)
    this.gitFetchService = new GitFetchService(git, hasGitHubToken, this.repository)
    this.gitFetchService.start()
  }

  get isClosing(): boolean {
    return this.#isClosing
  }

  getRemoteState(): Promise<RemoteState> {
    return this.repository.getRemoteState()
  }

  fetch(): Promise<Result<undefined, FetchError>> {
    return this.gitFetchService.fetch()
  }

  /** Call this when the settings have changed. New worktrees go into the directory that they name. */
  async followWorktreeDirectory(): Promise<void> {
    this.worktreeService.usePools(await this.#findPools())
  }

  /** Does not end the project's tasks, which need its commands until they have ended. */
  dispose(): void {
    this.#isClosing = true
    this.gitFetchService.stop()
    this.#git.dispose()
  }
}

import type { LifecycleScriptService } from '../../agents/lifecycle-scripts/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import type { IFileSystem } from '../../host/fs/index.ts'
import type { GitService } from '../git/index.ts'
import type { ProjectSettingsProvider } from '../project-config/index.ts'
import type { GitFetchService, GitRepositoryService } from '../repository/index.ts'
import type { WorktreeService } from '../worktrees/index.ts'
import type { WorkspaceType } from './folder.ts'

/** "terminate" ends everything. "detach" leaves tasks that were started in tmux running there, and ends all others. */
export type ReleaseMode = 'terminate' | 'detach'

/** The part of an open project that tasks need. */
export interface OpenProject {
  readonly projectId: string
  /** The main checkout. */
  readonly repoPath: string
  /** The branch that tasks start from, such as "origin/main". */
  readonly baseRef: string
  readonly ctx: IExecutionContext
  readonly settings: ProjectSettingsProvider
  readonly repository: GitRepositoryService
  readonly worktreeService: WorktreeService
  readonly gitFetchService: GitFetchService
  /** Where its tasks work, unless they have a machine of their own. */
  readonly defaultWorkspaceType: WorkspaceType
  /** The project is being closed, so nothing new may start in it. */
  readonly isClosing: boolean
}

/** A folder in which live tasks work, with its services. Tasks in one folder share the workspace. */
export interface TaskWorkspace {
  readonly id: string
  readonly path: string
  readonly type: WorkspaceType
  /** Whether a stranger's commits are checked out there at the moment. */
  readonly isStrangers: boolean
  /** Whether it was opened for a task with a stranger's commits. Then it counts as theirs, whatever is checked out. */
  readonly isForStrangers: boolean
  /** Runs commands on the folder's machine, but not in the folder. */
  readonly ctx: IExecutionContext
  readonly fs: IFileSystem
  readonly git: GitService
  /** The project's settings. */
  readonly settings: Pick<ProjectSettingsProvider, 'get'>
  /** The terminals of the folder's set-up, run, tear-down and custom scripts. */
  readonly lifecycleService: LifecycleScriptService
  readonly repository: GitRepositoryService
  readonly fetchService: GitFetchService
}

import type { BranchInfo, CreateBranchError, FetchPrError } from './git.ts'
import type { Issue } from './issues.ts'
import type { LifecycleError } from './lifecycle.ts'
import type { PullRequest } from './pull-requests.ts'
import type { Failure } from './result.ts'
import type { DevServer } from './terminals.ts'

export interface Task {
  id: string
  projectId: string
  name: string
  /** "in_progress", "review", "archived" or any other text. */
  status: string
  sourceBranch?: BranchInfo
  /** Missing for a task that works in the project's own folder. */
  taskBranch?: string
  /**
   * The branch that was last seen in the task's folder, where agents and people can switch and rename branches. Missing
   * if `taskBranch` is.
   */
  checkedOutBranch?: string
  /** The number of the pull request on whose branch it works. */
  pullRequest?: number
  /**
   * Its commits come from a stranger's fork. So nothing there runs by itself, and it gets no files of the person's
   * until they allow it.
   */
  isStrangers: boolean
  linkedIssue?: Issue
  archivedAt?: string
  lastInteractedAt?: string
  createdAt: string
  updatedAt: string
  statusChangedAt: string
  prs: PullRequest[]
  /** The number of conversations per agent, by the agent's id. */
  conversations: Record<string, number>
  isPinned: boolean
  /** "byoi" for a task on a machine that the project's own command has created. */
  workspaceProvider?: string
  workspaceId?: string
  /** The data of that machine as JSON text. */
  workspaceProviderData?: string
}

export type ProvisionStep =
  | 'resolving-worktree'
  | 'initialising-workspace'
  | 'running-provision-script'
  | 'connecting'
  | 'setting-up-workspace'
  | 'starting-sessions'

export interface ProvisionProgress {
  taskId: string
  projectId: string
  step: ProvisionStep
  /** Shown to the person. */
  message: string
}

/** Why a task could not be started. */
export type ProvisionError =
  | { type: 'error'; message: string }
  | {
      type: 'timeout'
      message: string
      /** The limit, in milliseconds. */
      timeout: number
      /** The step during which it timed out, or null before the first step. */
      step: ProvisionStep | null
    }
  | { type: 'branch-not-found'; branch: string }
  | { type: 'worktree-setup-failed'; branch: string; message: string }

export type TaskTeardownError = LifecycleError

/** How a new task gets its branch. */
export type TaskStrategy =
  | {
      kind: 'new-branch'
      /** The name that the person typed. A prefix and a suffix are added. */
      taskBranch: string
      pushBranch: boolean
    }
  /** The task works on the source branch itself. */
  | { kind: 'checkout-existing' }
  | {
      kind: 'from-pull-request'
      prNumber: number
      headBranch: string
      headRepositoryUrl: string
      isFork: boolean
      /** Creates a new branch that starts from the pull request's branch. */
      taskBranch?: string
      pushBranch?: boolean
    }
  /** The task works in the project's own folder. */
  | { kind: 'no-worktree' }

export interface CreateTaskParams {
  id: string
  projectId: string
  name: string
  sourceBranch: BranchInfo
  strategy: TaskStrategy
  linkedIssue?: Issue
  initialStatus?: string
  /** "byoi" requests a machine that the project's own command creates. */
  workspaceProvider?: string
  initialConversation?: {
    id: string
    projectId: string
    taskId: string
    /** The agent's id. */
    provider: string
    title: string
    initialPrompt?: string
    autoApprove?: boolean
  }
}

export type CreateTaskError =
  | Failure<'project-not-found' | 'provision-failed'>
  | (Failure<'initial-commit-required' | 'branch-not-found' | 'worktree-setup-failed'> & { branch: string })
  | (Failure<'branch-create-failed'> & { branch: string; error: CreateBranchError })
  | (Failure<'pr-fetch-failed'> & { error: FetchPrError; remote: string })
  | (Failure<'provision-timeout'> & { timeoutMs: number; step: ProvisionStep | null })

/** A problem that did not keep the task from being created or restored. */
export interface CreateTaskWarning {
  title: string
  message: string
}

export interface ProvisionTaskResult {
  /** Empty when there is none. */
  path: string
  workspaceId: string
  /** Missing for a folder on this machine. */
  sshConnectionId?: string
  /** Its commits come from a stranger, and the person has not allowed that commands run there. */
  isHeldBack?: boolean
}

/** A task with running programs, including those that only tmux has kept alive. */
export interface LiveTask {
  taskId: string
  /** The ids of their conversations. */
  runningAgents: string[]
  /** Includes the servers that the folder's scripts have started. */
  devServers: DevServer[]
}

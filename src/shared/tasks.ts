import type { AgentState } from './agent-state.ts'
import type { BranchInfo, CreateBranchError, FetchPrError, PushError } from './git.ts'
import type { Issue } from './issues.ts'
import type { LifecycleError } from './lifecycle.ts'
import type { PullRequest } from './pull-requests.ts'
import type { DevServer } from './terminals.ts'

export interface Task {
  id: string
  projectId: string
  name: string
  /** "in_progress", "review", "archived" or any other text that was set. */
  status: string
  sourceBranch?: BranchInfo
  /** Absent for a task that works in the project's own folder. */
  taskBranch?: string
  linkedIssue?: Issue
  archivedAt?: string
  lastInteractedAt?: string
  createdAt: string
  updatedAt: string
  statusChangedAt: string
  prs: PullRequest[]
  /** How many conversations each agent has in this task, by the agent's id. */
  conversations: Record<string, number>
  isPinned: boolean
  /** "byoi" for a task on a machine that the project's own command provisions. */
  workspaceProvider?: string
  workspaceId?: string
  /** The provisioned machine's data as JSON text. */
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
  /** For the person. */
  message: string
}

/** Why a task could not be brought to life. */
export type ProvisionError =
  | { type: 'error'; message: string }
  | {
      type: 'timeout'
      message: string
      /** The limit, in milliseconds. */
      timeout: number
      /** Where it stood; null before the first step. */
      step: ProvisionStep | null
    }
  | { type: 'branch-not-found'; branch: string }
  | { type: 'worktree-setup-failed'; branch: string; message: string }

export type TaskTeardownError = LifecycleError

/** Where a new task's branch comes from. */
export type TaskStrategy =
  | {
      kind: 'new-branch'
      /** As the person typed it; prefix and suffix are added. */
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
      /** For a new branch that starts from the pull request's. */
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
  /** "byoi" asks for a machine that the project's own command provisions. */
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
  | { type: 'project-not-found' }
  | { type: 'initial-commit-required'; branch: string }
  | { type: 'branch-create-failed'; branch: string; error: CreateBranchError }
  | { type: 'pr-fetch-failed'; error: FetchPrError; remote: string }
  | { type: 'branch-not-found'; branch: string }
  | { type: 'worktree-setup-failed'; branch: string; message: string }
  | { type: 'provision-timeout'; timeoutMs: number; step: ProvisionStep | null }
  | { type: 'provision-failed'; message: string }

/** The task is there all the same. */
export interface CreateTaskWarning {
  type: 'branch-publish-failed'
  branch: string
  remote: string
  error: PushError
}

export interface ProvisionTaskResult {
  /** Empty when there is none. */
  path: string
  workspaceId: string
  /** Absent for a folder of this machine. */
  sshConnectionId?: string
}

/** A task whose programs run, be it that only tmux has kept them. */
export interface LiveTask {
  taskId: string
  agents: {
    conversationId: string
    isRunning: boolean
    /** Absent where nothing was heard of it since the program's start. */
    state?: AgentState
  }[]
  /** Those of its folder's scripts too. */
  devServers: DevServer[]
}

import type { BranchInfo } from './git.ts'
import type { Issue } from './issues.ts'
import type { LifecycleError } from './lifecycle.ts'
import type { PullRequest } from './pull-requests.ts'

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

import type { Failure } from './result.ts'

export interface PullRequestUser {
  userId: string
  userName: string
  displayName: string | null
  avatarUrl: string | null
  url: string | null
  userUpdatedAt: string | null
  userCreatedAt: string | null
}

export interface PullRequestLabel {
  name: string
  color: string | null
}

/** A check run or commit status of the head commit. */
export interface PullRequestCheck {
  id: string
  pullRequestUrl: string
  commitSha: string
  name: string
  status: string
  conclusion: string | null
  detailsUrl: string | null
  startedAt: string | null
  completedAt: string | null
  workflowName: string | null
  appName: string | null
  appLogoUrl: string | null
}

const RUNNING = new Set(['REQUESTED', 'QUEUED', 'IN_PROGRESS', 'WAITING', 'PENDING'])

export function isRunningCheck({ status }: Pick<PullRequestCheck, 'status'>): boolean {
  return RUNNING.has(status.toUpperCase())
}

export interface PullRequest {
  /** The address of its web page, which serves as its id. */
  url: string
  provider: string
  repositoryUrl: string
  baseRefName: string
  baseRefOid: string
  /** The fork's address if the pull request comes from a fork, unless the fork was deleted or is hidden. */
  headRepositoryUrl: string
  /** Whether it comes from a fork, even if the fork was deleted. */
  isCrossRepository: boolean
  headRefName: string
  headRefOid: string
  /** "#" and the number. */
  identifier: string | null
  title: string
  description: string | null
  status: 'open' | 'closed' | 'merged'
  isDraft: boolean
  additions: number | null
  deletions: number | null
  changedFiles: number | null
  commitCount: number | null
  // These three states have the values that GitHub uses.
  mergeableStatus: string | null
  mergeStateStatus: string | null
  reviewDecision: string | null
  createdAt: string
  updatedAt: string
  author: PullRequestUser | null
  labels: PullRequestLabel[]
  assignees: PullRequestUser[]
  checks: PullRequestCheck[]
  /** Whether there are more checks, which the GitHub token can't read. */
  hasHiddenChecks: boolean
}

export interface PullRequestFilters {
  /** "not-open" means closed or merged. */
  status?: 'all' | 'open' | 'closed' | 'merged' | 'not-open'
  authorUserIds?: string[]
  /** A pull request needs only one of the labels. The same holds for the assignees. */
  labelNames?: string[]
  assigneeUserIds?: string[]
}

export interface PullRequestListOptions {
  /** If missing, the pull requests of all remotes of the project are listed. */
  repositoryUrl?: string
  filters?: PullRequestFilters
  searchQuery?: string
  sort?: 'newest' | 'oldest' | 'recently-updated'
  limit?: number
  offset?: number
}

export interface PullRequestFilterOptions {
  authors: PullRequestUser[]
  labels: PullRequestLabel[]
  assignees: PullRequestUser[]
}

/** Whether the remote that a project uses is a GitHub repository. */
export type ProjectRemoteInfo =
  | { status: 'no_remote' }
  | { status: 'unsupported_remote' }
  | { status: 'ready'; repositoryUrl: string }

export interface CreatePullRequestParams {
  repositoryUrl: string
  /** The branch to merge from. */
  head: string
  /** The branch to merge into. */
  base: string
  title: string
  body?: string
  draft?: boolean
}

export interface MergePullRequestOptions {
  strategy: 'merge' | 'squash' | 'rebase'
  /** The commit that the person saw. If the head has changed since, the merge is refused. */
  commitHeadOid: string
}

export interface PullRequestFile {
  filename: string
  status: string
  additions: number
  deletions: number
  /** Absent for binary and very large files. */
  patch?: string
}

/** The pull requests for the branches of a project's tasks. */
export interface TaskPullRequests {
  /** Null when the project's remote is not on GitHub. */
  repositoryUrl: string | null
  rule: RequestRule
  byTask: Record<string, PullRequest[]>
}

/** What else decides which pull requests belong to a project's tasks. */
export interface RequestRule {
  defaultBranch?: string
  /** The repositories of the project's remotes, without those that were only added to open a stranger's request. */
  ownRepositories: string[]
}

export type RemoteNotReady = Failure<'remote_not_ready'> & { status: Exclude<ProjectRemoteInfo['status'], 'ready'> }
/** The given address does not belong to a GitHub repository. */
export type InvalidRepository = Failure<'invalid_repository'> & { input: string }

/** The parts of a task that decide which pull requests belong to it. */
interface TaskOnBranch {
  checkedOutBranch?: string
  pullRequest?: number
  isStrangers: boolean
}

/**
 * Whether a pull request belongs to a task: the one that the task reviews, or one that was opened from the branch in the
 * task's folder. Anybody can open a request from a branch of the same name in a fork, so it has to be a fork of the person's
 * own. A request from the default branch of any fork has nothing to do with that of the project.
 */
export function isRequestOfTask(
  request: Pick<
    PullRequest,
    'identifier' | 'isCrossRepository' | 'headRefName' | 'headRepositoryUrl' | 'repositoryUrl'
  >,
  { checkedOutBranch, pullRequest, isStrangers }: TaskOnBranch,
  { defaultBranch, ownRepositories }: RequestRule,
): boolean {
  if (request.identifier === `#${pullRequest}`) return true
  if (isStrangers || request.headRefName !== checkedOutBranch) return false
  if (!request.isCrossRepository) return true
  // After a fork was deleted, its requests name the project's repository.
  const isOwn =
    request.headRepositoryUrl !== request.repositoryUrl && ownRepositories.includes(request.headRepositoryUrl)
  return isOwn && checkedOutBranch !== defaultBranch
}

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

export interface PullRequest {
  /** Its web page, which names it everywhere. */
  url: string
  provider: string
  repositoryUrl: string
  baseRefName: string
  baseRefOid: string
  /** The fork's, for a pull request from a fork. */
  headRepositoryUrl: string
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
  // The three states are passed on as the code host words them.
  mergeableStatus: string | null
  mergeStateStatus: string | null
  reviewDecision: string | null
  createdAt: string
  updatedAt: string
  author: PullRequestUser | null
  labels: PullRequestLabel[]
  assignees: PullRequestUser[]
  checks: PullRequestCheck[]
}

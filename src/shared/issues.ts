export type IssueProviderType = 'linear' | 'github' | 'jira' | 'gitlab' | 'forgejo' | 'featurebase' | 'plain'

/** An issue, thread or post of any issue tracker. */
export interface Issue {
  provider: IssueProviderType
  /** The short reference that people use, such as "#42" or "ENG-7". */
  identifier: string
  title: string
  /** Empty when the tracker has no page for it. */
  url: string
  description?: string
  /** The state as the tracker names it. */
  status?: string
  assignees?: string[]
  project?: string
  /** The branch name that the tracker suggests. */
  branchName?: string
  updatedAt?: string
  fetchedAt: string
}

export interface IssueProviderCapabilities {
  /** The tracker finds the project through the remote of its repository. */
  requiresProjectPath: boolean
  requiresRepositoryUrl: boolean
}

const ANY_PROJECT: IssueProviderCapabilities = { requiresProjectPath: false, requiresRepositoryUrl: false }

export const ISSUE_PROVIDER_CAPABILITIES: Readonly<Record<IssueProviderType, IssueProviderCapabilities>> = {
  linear: ANY_PROJECT,
  github: { requiresProjectPath: false, requiresRepositoryUrl: true },
  jira: ANY_PROJECT,
  gitlab: { requiresProjectPath: true, requiresRepositoryUrl: false },
  forgejo: { requiresProjectPath: true, requiresRepositoryUrl: false },
  featurebase: ANY_PROJECT,
  plain: ANY_PROJECT,
}

/** Trackers find nothing for a shorter text. */
export const shortestSearchTerm = (type: IssueProviderType) => (type === 'plain' ? 2 : 1)

export interface IssueConnectionStatus {
  connected: boolean
  /** The name of the account, user or workspace in the tracker. */
  displayName?: string
  /** Also missing when the tracker has not been connected yet. */
  error?: string
  capabilities: IssueProviderCapabilities
}

export interface IssueListOptions {
  limit?: number
  projectId?: string
  projectPath?: string
  repositoryUrl?: string
}

export interface IssueSearchOptions extends IssueListOptions {
  searchTerm: string
}

export type IssueListResult = { success: true; issues: Issue[] } | { success: false; error: string }

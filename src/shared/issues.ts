export type IssueProviderType = 'linear' | 'github' | 'jira' | 'gitlab' | 'forgejo' | 'featurebase' | 'plain'

/** An issue, thread or post of any tracker. */
export interface Issue {
  provider: IssueProviderType
  /** The tracker's short reference, as people write it: "#42", "ENG-7". */
  identifier: string
  title: string
  /** Empty when the tracker has no page for it. */
  url: string
  description?: string
  /** The tracker's own name of the state. */
  status?: string
  assignees?: string[]
  project?: string
  /** The branch name that the tracker proposes. */
  branchName?: string
  updatedAt?: string
  fetchedAt: string
}

export interface IssueProviderCapabilities {
  /** Finds its project by the remote of the project's repository. */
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

export interface IssueConnectionStatus {
  connected: boolean
  /** The account, person or workspace, as the tracker names it. */
  displayName?: string
  /** Absent also when nobody has connected the tracker yet. */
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

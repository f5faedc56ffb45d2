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

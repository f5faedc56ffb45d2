import type { IssueProviderType } from '#shared/issues.ts'

import { githubIssueProvider } from '../github-issues/index.ts'
import { forgejoIssueProvider, gitlabIssueProvider } from '../hosted-trackers/index.ts'
import type { IssueProvider } from '../trackers/index.ts'

/** In the order in which people are offered them: Linear, GitHub, Jira, GitLab, Forgejo, Featurebase, Plain. */
export const issueProviders: readonly IssueProvider[] = [githubIssueProvider, gitlabIssueProvider, forgejoIssueProvider]

export function getIssueProvider(type: IssueProviderType): IssueProvider | undefined {
  return issueProviders.find(provider => provider.type === type)
}

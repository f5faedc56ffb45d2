import type { IssueProviderType } from '#shared/issues.ts'

import { githubIssueProvider } from '../github-issues/index.ts'
import { forgejoIssueProvider, gitlabIssueProvider } from '../hosted-trackers/index.ts'
import { jiraIssueProvider } from '../jira/index.ts'
import { featurebaseIssueProvider, linearIssueProvider, plainIssueProvider } from '../keyed-trackers/index.ts'
import type { IssueProvider } from '../trackers/index.ts'

/** In the order in which people are offered them. */
export const issueProviders: readonly IssueProvider[] = [
  linearIssueProvider,
  githubIssueProvider,
  jiraIssueProvider,
  gitlabIssueProvider,
  forgejoIssueProvider,
  featurebaseIssueProvider,
  plainIssueProvider,
]

export function getIssueProvider(type: IssueProviderType): IssueProvider | undefined {
  return issueProviders.find(provider => provider.type === type)
}

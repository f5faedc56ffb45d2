import type { IssueProviderType } from '#shared/issues.ts'

import { githubIssueProvider } from '../github-issues/index.ts'
import { forgejoIssueProvider, gitlabIssueProvider } from '../hosted-trackers/index.ts'
import { jiraIssueProvider } from '../jira/index.ts'
import { featurebaseIssueProvider, linearIssueProvider, plainIssueProvider } from '../keyed-trackers/index.ts'
import type { IssueProvider } from '../trackers/index.ts'

/** In the order in which people are offered them. */
export const issueTrackers: Readonly<Record<IssueProviderType, IssueProvider>> = {
  linear: linearIssueProvider,
  github: githubIssueProvider,
  jira: jiraIssueProvider,
  gitlab: gitlabIssueProvider,
  forgejo: forgejoIssueProvider,
  featurebase: featurebaseIssueProvider,
  plain: plainIssueProvider,
}

export function getIssueProvider(type: IssueProviderType): IssueProvider | undefined {
  return Object.hasOwn(issueTrackers, type) ? issueTrackers[type] : undefined
}

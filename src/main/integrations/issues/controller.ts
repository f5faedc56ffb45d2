import type {
  IssueConnectionStatus,
  IssueListOptions,
  IssueListResult,
  IssueProviderType,
  IssueSearchOptions,
} from '#shared/issues.ts'
import { createRPCController } from '#shared/rpc.ts'

import { cancelConnecting } from '../trackers/index.ts'
import { checkProviderConnection } from './connection-check.ts'
import { getIssueProvider, issueTrackers } from './trackers.ts'

export const issueController = createRPCController({
  async checkConnection(type: IssueProviderType): Promise<IssueConnectionStatus> {
    const tracker = getIssueProvider(type)
    if (tracker) return checkProviderConnection(tracker)
    const capabilities = { requiresProjectPath: false, requiresRepositoryUrl: false }
    return { connected: false, error: `Unknown provider: ${type}`, capabilities }
  },

  async checkAllConnections(): Promise<Record<IssueProviderType, IssueConnectionStatus>> {
    const checks = Object.values(issueTrackers).map(
      async tracker => [tracker.type, await checkProviderConnection(tracker)] as const,
    )
    return Object.fromEntries(await Promise.all(checks)) as Record<IssueProviderType, IssueConnectionStatus>
  },

  /** Makes a running attempt to connect this tracker fail at once. */
  cancelConnecting,

  async listIssues(type: IssueProviderType, options: IssueListOptions): Promise<IssueListResult> {
    return getIssueProvider(type)?.listIssues(options) ?? { success: false, error: `Unknown provider: ${type}` }
  },

  async searchIssues(type: IssueProviderType, options: IssueSearchOptions): Promise<IssueListResult> {
    return getIssueProvider(type)?.searchIssues(options) ?? { success: false, error: `Unknown provider: ${type}` }
  },
})

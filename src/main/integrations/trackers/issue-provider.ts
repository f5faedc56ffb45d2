import type {
  IssueConnectionStatus,
  IssueListOptions,
  IssueListResult,
  IssueProviderCapabilities,
  IssueProviderType,
  IssueSearchOptions,
} from '#shared/issues.ts'

/** One tracker, as all are asked. Its failures are answers. */
export interface IssueProvider {
  readonly type: IssueProviderType
  readonly capabilities: IssueProviderCapabilities
  checkConnection(): Promise<IssueConnectionStatus>
  /** The open issues that changed last. */
  listIssues(options: IssueListOptions): Promise<IssueListResult>
  searchIssues(options: IssueSearchOptions): Promise<IssueListResult>
}

/** What a tracker's service is asked for. */
export interface IssueQuery {
  limit: number
  /** Absent for the latest issues. */
  searchTerm?: string
}

/** How a tracker answers who disconnects it. */
export type ClearResult = { success: true } | { success: false; error: string }

/** How many issues are asked for where nobody says it. */
export const LIST_LIMIT = 50
export const SEARCH_LIMIT = 20

export function clampIssueLimit(limit: number | undefined, fallback: number, max: number): number {
  return Math.min(Math.max(Number.isFinite(limit) ? limit! : fallback, 1), max)
}

/** Empty when nothing was typed: no tracker is asked then. */
export function normalizeSearchTerm(term: string | undefined): string {
  return (term ?? '').trim()
}

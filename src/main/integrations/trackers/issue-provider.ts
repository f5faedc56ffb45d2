import type {
  IssueConnectionStatus,
  IssueListOptions,
  IssueListResult,
  IssueProviderCapabilities,
  IssueProviderType,
  IssueSearchOptions,
} from '#shared/issues.ts'

/** The interface of all trackers. Failures are returned, not thrown. */
export interface IssueProvider {
  readonly type: IssueProviderType
  readonly capabilities: IssueProviderCapabilities
  checkConnection(): Promise<IssueConnectionStatus>
  /** The open issues that changed last. */
  listIssues(options: IssueListOptions): Promise<IssueListResult>
  searchIssues(options: IssueSearchOptions): Promise<IssueListResult>
}

/** The parameters of a request for issues. */
export interface IssueQuery {
  limit: number
  /** Absent for the latest issues. */
  searchTerm?: string
}

/** How many issues are requested by default. */
export const LIST_LIMIT = 50
export const SEARCH_LIMIT = 20

export function clampIssueLimit(limit: number | undefined, fallback: number, max: number): number {
  return Math.min(Math.max(Number.isFinite(limit) ? limit! : fallback, 1), max)
}

/**
 * Returns the number of an issue that was typed as "42", "#42" or the address of its page. Addresses only count if they
 * begin with one of `pages`, where the repository's own issues are.
 */
export function parseIssueNumber(term: string, pages: string[]): number | undefined {
  const page = pages.find(address => term.toLowerCase().startsWith(`${address.toLowerCase()}/`))
  const number = page === undefined ? term.replace(/^#/, '') : term.slice(page.length + 1).replace(/[/?#].*/, '')
  return /^\d{1,15}$/.test(number) ? Number(number) : undefined
}

/** Returns an empty text when nothing was typed. No tracker is asked then. */
export function normalizeSearchTerm(term: string | undefined): string {
  return (term ?? '').trim()
}

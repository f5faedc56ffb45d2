export {
  clampIssueLimit,
  LIST_LIMIT,
  normalizeSearchTerm,
  SEARCH_LIMIT,
  type ClearResult,
  type IssueProvider,
} from './issue-provider.ts'
export { requestJson, TrackerRequestError } from './request.ts'
export { TrackerCredentials } from './tracker-credentials.ts'

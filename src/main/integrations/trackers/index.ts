export { cancelConnecting, connectTracker } from './connecting.ts'
export {
  clampIssueLimit,
  LIST_LIMIT,
  normalizeSearchTerm,
  parseIssueNumber,
  SEARCH_LIMIT,
  type IssueProvider,
  type IssueQuery,
} from './issue-provider.ts'
export { requestJson, TrackerRequestError } from './request.ts'
export { TrackerCredentials } from './tracker-credentials.ts'

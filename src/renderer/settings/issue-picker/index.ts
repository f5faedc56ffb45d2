export {
  ConnectIssueIntegrationPlaceholder,
  getStatusColorClass,
  IssueProviderSelect,
  IssueRow,
  SelectedIssueValue,
} from './issue-parts.tsx'
export { getLinkedIssueMap, type LinkedTask } from './linked-issues.ts'
export { useIssues, useIssueSearch } from './use-issues.ts'

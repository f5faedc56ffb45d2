export {
  ConnectIssueIntegrationPlaceholder,
  getStatusColorClass,
  IssueRow,
  OpenIssueButton,
  SelectedIssueValue,
  TrackerChoice,
} from './issue-parts.tsx'
export { getLinkedIssueMap, type LinkedTask } from './linked-issues.ts'
export { useIssues, useIssueSearch } from './use-issues.ts'
export { IssueSelector } from './issue-selector.tsx'

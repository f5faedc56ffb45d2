export {
  ConnectIssueIntegrationPlaceholder,
  IssueRow,
  OpenIssueButton,
  SelectedIssueValue,
  TrackerChoice,
} from './issue-parts.tsx'
export { getLinkedIssueMap } from './linked-issues.ts'
export { useIssueSearch } from './use-issues.ts'
export { IssueSelector } from './issue-selector.tsx'

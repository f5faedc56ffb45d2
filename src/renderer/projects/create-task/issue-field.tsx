import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import type { Issue } from '#shared/issues.ts'

import { Button, FieldBox, ListSkeleton } from '../../core/ui/index.ts'
import {
  ConnectIssueIntegrationPlaceholder,
  getLinkedIssueMap,
  IssueRow,
  OpenIssueButton,
  SelectedIssueValue,
  TrackerChoice,
  useIssueSearch,
} from '../../settings/issue-picker/index.ts'
import { InlinePicker } from './inline-picker.tsx'
import type { FromIssueMode } from './task-modes.ts'

interface IssueFieldProps {
  state: Pick<FromIssueMode, 'linkedIssue' | 'setLinkedIssue'>
  projectId: string | undefined
  repositoryUrl: string
  projectPath: string
}

/** The issue for a task: first a list to pick it from, then its card. */
export function IssueField({ state: { linkedIssue, setLinkedIssue }, ...place }: IssueFieldProps) {
  const [isSelecting, setSelecting] = useState(false)
  if (isSelecting || !linkedIssue) {
    return (
      <InlineIssueSelector
        value={linkedIssue}
        onValueChange={issue => {
          setLinkedIssue(issue)
          setSelecting(issue === undefined)
        }}
        {...place}
      />
    )
  }
  return (
    <FieldBox className="shrink-0">
      <div className="relative p-3">
        <SelectedIssueValue issue={linkedIssue} />
        <OpenIssueButton issue={linkedIssue} className="absolute top-3 right-3" />
      </div>
      <div className="flex justify-end p-1">
        <Button variant="ghost" size="xs" onClick={() => setSelecting(true)}>
          Select another Issue
        </Button>
      </div>
    </FieldBox>
  )
}

interface InlineIssueSelectorProps extends Omit<IssueFieldProps, 'state'> {
  value: Issue | undefined
  onValueChange: (issue: Issue | undefined) => void
  disabled?: boolean
  /** The task that the issue is picked for, which does not count as another user of it. */
  excludeTaskId?: string
}

export const InlineIssueSelector = observer(
  ({
    value,
    onValueChange,
    projectId,
    repositoryUrl,
    projectPath,
    disabled = false,
    excludeTaskId,
  }: InlineIssueSelectorProps) => {
    const [query, setQuery] = useState('')
    const search = useIssueSearch(repositoryUrl, projectPath, projectId)
    const { issueProvider: provider, issues, error } = search
    const linked = getLinkedIssueMap(projectId, excludeTaskId)

    function change(text: string): void {
      setQuery(text)
      search.handleSetSearchTerm(text)
    }

    if (search.isChecking) return <ListSkeleton rowClassName="h-7" />
    if (!search.hasAnyIntegration) return <ConnectIssueIntegrationPlaceholder />
    return (
      <InlinePicker
        items={issues}
        keyOf={({ identifier }) => identifier}
        labelOf={({ identifier, title }) => `${identifier} ${title}`}
        renderRow={issue => <IssueRow issue={issue} linkedTo={linked.get(issue.url)} />}
        rowClassName="h-7"
        value={value}
        onValueChange={onValueChange}
        query={query}
        onQueryChange={change}
        placeholder={`Search ${provider ?? 'issues'}…`}
        leftAddon={<TrackerChoice search={search} value={value} onValueChange={onValueChange} />}
        isBehind={search.isBehind}
        isLoading={issues.length === 0 && search.isProviderLoading}
        failure={error ? { label: 'Failed to load issues', description: error, onRetry: search.retry } : undefined}
        emptyText={query ? 'No issues found' : `No ${provider} issues to show`}
        action="Select Issue"
        disabled={disabled}
      />
    )
  },
)

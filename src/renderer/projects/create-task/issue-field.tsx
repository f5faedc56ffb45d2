import { observer } from 'mobx-react-lite'
import { useState } from 'react'

import type { Issue } from '#shared/issues.ts'

import { ProviderLogo } from '../../core/issue-trackers/index.ts'
import { Button, FieldBox, ListSkeleton, Spinner } from '../../core/ui/index.ts'
import {
  ConnectIssueIntegrationPlaceholder,
  getLinkedIssueMap,
  IssueProviderSelect,
  IssueRow,
  SelectedIssueValue,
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

/** The issue that a task is about: a list to pick it from, and then its card. */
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
      <div className="p-3">
        <SelectedIssueValue issue={linkedIssue} />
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
  /** The task that the issue is picked for. */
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

    function tracker() {
      if (!provider) return null
      if (search.isProviderLoading) return <Spinner size="sm" className="size-3.5" />
      if (search.connectedProviderCount === 1) return <ProviderLogo provider={provider} />
      return (
        <IssueProviderSelect
          value={provider}
          isDisabled={search.isProviderDisabled}
          onValueChange={next => {
            search.setSelectedIssueProvider(next)
            if (value && value.provider !== next) onValueChange(undefined)
          }}
        />
      )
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
        leftAddon={tracker()}
        isLoading={issues.length === 0 && search.isProviderLoading}
        failure={error ? { label: 'Failed to load issues', description: error, onRetry: search.retry } : undefined}
        emptyText={query ? 'No issues found' : `No ${provider} issues to show`}
        action="Select Issue"
        disabled={disabled}
      />
    )
  },
)

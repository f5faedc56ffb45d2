import { observer } from 'mobx-react-lite'
import { useRef, useState } from 'react'

import type { Issue } from '#shared/issues.ts'

import {
  cn,
  Combobox,
  ComboboxContent,
  ComboboxEmpty,
  ComboboxInput,
  ComboboxItem,
  ComboboxList,
  ComboboxTrigger,
  FailedState,
  ListSkeleton,
  useEnterPick,
} from '../../core/ui/index.ts'
import {
  ConnectIssueIntegrationPlaceholder,
  IssueRow,
  OpenIssueButton,
  SelectedIssueValue,
  TrackerChoice,
} from './issue-parts.tsx'
import { getLinkedIssueMap } from './linked-issues.ts'
import { useIssueSearch } from './use-issues.ts'

interface IssueSelectorProps {
  projectId: string
  /** The address of the repository on GitHub, or an empty text if it is elsewhere. */
  repositoryUrl: string
  /** The folder of the project or the task. */
  projectPath?: string
  value: Issue | undefined
  onValueChange: (issue: Issue | undefined) => void
  /** The task that the issue is picked for, which does not count as another user of it. */
  excludeTaskId?: string
}

const labelOf = ({ identifier, title }: Issue) => `${identifier} ${title}`

/** Shows the linked issue, and opens a list to pick another one. */
export const IssueSelector = observer(
  ({ projectId, repositoryUrl, projectPath = '', value, onValueChange, excludeTaskId }: IssueSelectorProps) => {
    const search = useIssueSearch(repositoryUrl, projectPath, projectId)
    const { issueProvider: provider, issues, error } = search
    const linked = getLinkedIssueMap(projectId, excludeTaskId)
    const [query, setQuery] = useState('')
    const [isOpen, setOpen] = useState(false)
    const isChoosingTracker = useRef(false)
    const field = useRef<HTMLInputElement>(null)
    const enter = useEnterPick({ items: issues, isBehind: search.isBehind, pick })

    function change(text: string): void {
      setQuery(text)
      search.handleSetSearchTerm(text)
      enter.onType()
    }

    function pick(issue: Issue): void {
      onValueChange(issue)
      setOpen(false)
      change('')
    }

    if (search.isChecking) return <ListSkeleton rows={1} rowClassName="h-10" />
    if (!search.hasAnyIntegration) return <ConnectIssueIntegrationPlaceholder />
    return (
      <Combobox
        items={issues}
        filteredItems={issues}
        autoHighlight
        open={isOpen}
        onOpenChange={open => {
          if (!open && isChoosingTracker.current) return
          setOpen(open)
          if (!open) change('')
        }}
        value={value ?? null}
        onValueChange={issue => onValueChange(issue ?? undefined)}
        isItemEqualToValue={(item, other) => item.provider === other.provider && item.identifier === other.identifier}
        itemToStringLabel={labelOf}
        onItemHighlighted={enter.onItemHighlighted}
        inputValue={query}
        onInputValueChange={(text, { reason }) => {
          // Ignore other changes, which would set the text to that of the chosen issue.
          if (reason === 'input-change') change(text)
        }}
      >
        <div className="relative">
          <ComboboxTrigger
            aria-label={value ? `Linked issue: ${labelOf(value)}` : 'Link an issue'}
            render={
              <button
                type="button"
                className={cn(
                  'flex w-full min-w-0 rounded-control border border-border-control p-3 text-foreground-muted hover:bg-hover',
                  !value && 'justify-center border-dashed',
                )}
              />
            }
          >
            {value ? <SelectedIssueValue issue={value} /> : 'Click to link an issue'}
          </ComboboxTrigger>
          {value && <OpenIssueButton issue={value} className="absolute top-3 right-3" />}
        </div>
        <ComboboxContent aria-label="Issues" className="w-88">
          <ComboboxInput
            inputRef={field}
            aria-label="Search issues"
            placeholder={`Search ${provider ?? 'issues'}…`}
            showTrigger={false}
            showClear={value !== undefined}
            onKeyDown={event => query.trim() && enter.onKeyDown(event)}
            leftAddon={
              <TrackerChoice
                search={search}
                value={value}
                onValueChange={onValueChange}
                onOpenChange={isChoosing => {
                  isChoosingTracker.current = isChoosing
                  if (!isChoosing) requestAnimationFrame(() => field.current?.focus())
                }}
              />
            }
          />
          {error && issues.length === 0 && (
            <FailedState label="Failed to load issues" description={error} onRetry={search.retry} className="h-auto" />
          )}
          <ComboboxEmpty>{!error && (search.isProviderLoading ? 'Loading issues…' : 'No issues found')}</ComboboxEmpty>
          <ComboboxList>
            {(issue: Issue) => (
              <ComboboxItem key={issue.identifier} value={issue}>
                <IssueRow issue={issue} linkedTo={linked.get(issue.url)} />
              </ComboboxItem>
            )}
          </ComboboxList>
        </ComboboxContent>
      </Combobox>
    )
  },
)

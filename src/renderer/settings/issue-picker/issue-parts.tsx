import { ExternalLink, Link2 } from 'lucide-react'

import type { Issue, IssueProviderType } from '#shared/issues.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import {
  Badge,
  Button,
  cn,
  IconButton,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  Spinner,
  withVisibleMarks,
} from '../../core/ui/index.ts'
import { ISSUE_PROVIDER_META, ISSUE_PROVIDER_ORDER, ProviderLogo } from '../integrations/index.ts'
import type { LinkedTask } from './linked-issues.ts'
import type { useIssueSearch } from './use-issues.ts'

const STATUS_COLOURS: [RegExp, string][] = [
  [/done|closed|resolved|completed/, 'bg-status-completed'],
  [/progress|review|open/, 'bg-warning'],
  [/blocked|cancelled|canceled/, 'bg-status-error'],
]

/** Each tracker has its own names for states, so the colour is chosen by keywords. */
export function getStatusColorClass(status: string | undefined): string | undefined {
  if (!status) return undefined
  return STATUS_COLOURS.find(([words]) => words.test(status.toLowerCase()))?.[1] ?? 'bg-status-idle'
}

function StatusDot({ status }: { status: string | undefined }) {
  const colour = getStatusColorClass(status)
  return colour && <span title={status} className={cn('size-2 shrink-0 rounded-full', colour)} />
}

export function IssueRow({ issue, linkedTo }: { issue: Issue; linkedTo?: LinkedTask }) {
  return (
    <span className="flex min-w-0 flex-1 items-center gap-2">
      <StatusDot status={issue.status} />
      <span className="shrink-0 font-mono text-small">{issue.identifier}</span>
      <span className="min-w-0 flex-1 truncate">{withVisibleMarks(issue.title)}</span>
      {linkedTo && (
        <span title={`Already linked to task: ${linkedTo.taskName}`}>
          <Link2 aria-label={`Already linked to task: ${linkedTo.taskName}`} />
        </span>
      )}
    </span>
  )
}

export function OpenIssueButton({ issue: { url }, className }: { issue: Issue; className?: string }) {
  return (
    <IconButton
      label="Open in browser"
      size="icon-xs"
      className={className}
      disabled={!url}
      onClick={() => void rpc.app.openExternal(url)}
    >
      <ExternalLink />
    </IconButton>
  )
}

/** A linked issue. Leaves room for the `OpenIssueButton` in its corner. */
export function SelectedIssueValue({ issue }: { issue: Issue }) {
  return (
    <span className="flex min-w-0 flex-col items-start gap-1 text-left">
      <span className="flex h-6 max-w-full items-center gap-2 pr-7">
        <ProviderLogo provider={issue.provider} />
        <span className="min-w-0 truncate">
          {ISSUE_PROVIDER_META[issue.provider].displayName} issue{' '}
          <span className="font-mono text-small">{issue.identifier}</span>
        </span>
      </span>
      {issue.title && <span className="w-full truncate text-foreground-muted">{withVisibleMarks(issue.title)}</span>}
      {issue.status && (
        <Badge variant="outline">
          <StatusDot status={issue.status} /> {issue.status}
        </Badge>
      )}
    </span>
  )
}

interface IssueProviderSelectProps {
  value: IssueProviderType
  onValueChange: (provider: IssueProviderType) => void
  isDisabled: (provider: IssueProviderType) => boolean
  onOpenChange?: (isOpen: boolean) => void
}

/** Picks a tracker. It shows only the logos. */
function IssueProviderSelect({ value, onValueChange, isDisabled, onOpenChange }: IssueProviderSelectProps) {
  return (
    <Select value={value} onValueChange={provider => provider && onValueChange(provider)} onOpenChange={onOpenChange}>
      <SelectTrigger
        size="sm"
        aria-label={`Tracker: ${ISSUE_PROVIDER_META[value].displayName}`}
        className="h-6 border-0 bg-transparent px-1"
      >
        <ProviderLogo provider={value} />
      </SelectTrigger>
      <SelectContent align="start" alignItemWithTrigger={false}>
        {ISSUE_PROVIDER_ORDER.map(provider => (
          <SelectItem key={provider} value={provider} disabled={isDisabled(provider)}>
            <ProviderLogo provider={provider} />
            {ISSUE_PROVIDER_META[provider].displayName}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

interface TrackerChoiceProps {
  search: ReturnType<typeof useIssueSearch>
  /** The linked issue. Choosing another tracker removes the link. */
  value: Issue | undefined
  onValueChange: (issue: undefined) => void
  onOpenChange?: (isOpen: boolean) => void
}

/** Picks the tracker whose issues are listed. Placed before the search field. */
export function TrackerChoice({ search, value, onValueChange, onOpenChange }: TrackerChoiceProps) {
  const { issueProvider: provider } = search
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
      onOpenChange={onOpenChange}
    />
  )
}

/** Shown instead of issues until a tracker is connected. */
export function ConnectIssueIntegrationPlaceholder() {
  return (
    <div className="flex flex-col items-center gap-3 rounded-panel border border-dashed border-border-control p-6 text-center">
      <div aria-hidden className="flex -space-x-1.5">
        {ISSUE_PROVIDER_ORDER.map(provider => (
          <span
            key={provider}
            className="flex size-7 items-center justify-center rounded-full border border-border-control bg-background-2"
          >
            <ProviderLogo provider={provider} />
          </span>
        ))}
      </div>
      <p className="max-w-80 text-small text-balance text-foreground-muted">
        Connect with one of our issue integrations to link your issues to your tasks and use them as context in your
        conversations.
      </p>
      <Button variant="outline" size="sm" onClick={() => showModal('integrationsModal', {})}>
        Configure integrations
      </Button>
    </div>
  )
}

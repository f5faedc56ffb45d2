import { RefreshCw } from 'lucide-react'
import { observer } from 'mobx-react-lite'

import {
  cn,
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
  EmptyState,
  FailedState,
  IconButton,
  ListSkeleton,
  SearchInput,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
  ToggleGroup,
  ToggleGroupItem,
} from '../../core/ui/index.ts'
import { githubConnection } from '../../settings/github-connection/index.ts'
import { getRepositoryStore } from '../../stores/app-state/index.ts'
import { GithubAuthDisclaimer } from '../pickers/index.ts'
import { FilterPill, LabelFilterPopover, UserFilterPopover } from './filters.tsx'
import type { PrSort } from './pr-queries.ts'
import { PrSyncStatusCard } from './pr-sync-status-card.tsx'
import { PrVirtualList } from './pr-virtual-list.tsx'
import { usePrViewState, type PrStatusFilter } from './use-pr-view-state.ts'

const SORT_OPTIONS: { value: PrSort; label: string }[] = [
  { value: 'newest', label: 'Newest' },
  { value: 'oldest', label: 'Oldest' },
  { value: 'recently-updated', label: 'Recently Updated' },
]

/** Lists the pull requests of a project's GitHub repository. */
export const PullRequestView = observer(({ projectId }: { projectId: string }) => {
  const repository = getRepositoryStore(projectId)
  const repositoryUrl = repository?.repositoryUrl ?? null
  if (repository?.isLoadingRemotes) return <ListSkeleton rowClassName="h-14" />
  if (repository?.remotesError !== undefined) {
    const { remotesError } = repository
    const retry = () => repository.refreshRemote()
    return <FailedState label="Pull requests could not be read" description={remotesError} onRetry={retry} />
  }
  if (!repositoryUrl)
    return (
      <p className="m-auto max-w-96 py-10 text-center text-balance text-foreground-muted">
        Pull requests are currently available only for configured GitHub remotes. You can change the remote in the
        project settings.
      </p>
    )
  if (githubConnection.needsGhAuth) return <GithubAuthDisclaimer purpose="view pull requests" />
  return <PullRequests key={repositoryUrl} projectId={projectId} repositoryUrl={repositoryUrl} />
})

type PrViewState = ReturnType<typeof usePrViewState>

const PullRequests = observer(({ projectId, repositoryUrl }: { projectId: string; repositoryUrl: string }) => {
  const state = usePrViewState(projectId, repositoryUrl)
  return (
    <div className="relative flex min-h-0 flex-1 flex-col">
      <div className="flex shrink-0 gap-2 pb-2">
        <ToggleGroup
          aria-label="State"
          variant="outline"
          value={[state.status]}
          onValueChange={([next]) => next && state.handleStatusChange(next as PrStatusFilter)}
        >
          <ToggleGroupItem value="open">Open</ToggleGroupItem>
          <ToggleGroupItem value="not-open">Closed</ToggleGroupItem>
        </ToggleGroup>
        <div className="ml-auto min-w-0 flex-[0_1_280px]">
          <SearchInput
            aria-label="Search pull requests"
            placeholder="Search by title, branch, or number..."
            value={state.searchText}
            onChange={event => state.setSearchText(event.target.value)}
          />
        </div>
        <RefreshButton {...state} />
      </div>
      <Filters {...state} />
      <List projectId={projectId} {...state} />
      <PrSyncStatusCard projectId={projectId} repositoryUrl={repositoryUrl} />
    </div>
  )
})

function RefreshButton({ syncing, handleRefresh, handleForceFullSync }: PrViewState) {
  return (
    <ContextMenu>
      {/* A disabled button gets no pointer events, so the wrapper opens the menu. */}
      <ContextMenuTrigger render={<span className="shrink-0" />}>
        <IconButton
          variant="outline"
          className="size-8"
          label="Refresh pull requests"
          disabled={syncing}
          onClick={() => void handleRefresh()}
        >
          <RefreshCw className={cn(syncing && 'animate-spin [animation-duration:0.8s] motion-reduce:animate-none')} />
        </IconButton>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem disabled={syncing} onClick={() => void handleForceFullSync()}>
          <RefreshCw /> Force full sync
        </ContextMenuItem>
      </ContextMenuContent>
    </ContextMenu>
  )
}

function Filters(state: PrViewState) {
  const { selectedAuthorItem: author, selectedAssigneeItem: assignee } = state
  return (
    <div className="mb-1 flex min-h-7 shrink-0 flex-wrap items-center text-small text-foreground-passive">
      <span className="hidden @min-[560px]:inline">Sort</span>
      <Select items={SORT_OPTIONS} value={state.sort} onValueChange={state.handleSortChange}>
        <SelectTrigger
          aria-label="Sort"
          size="sm"
          className="h-6! gap-1 border-0 bg-transparent text-foreground-muted [&_svg]:size-3!"
        >
          <SelectValue />
        </SelectTrigger>
        <SelectContent align="start" alignItemWithTrigger={false}>
          {SORT_OPTIONS.map(({ value, label }) => (
            <SelectItem key={value} value={value}>
              {label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <span className="ml-3 hidden @min-[560px]:inline">Filter by</span>
      <UserFilterPopover label="Author" items={state.authorItems} selected={state.author} onChange={state.setAuthor} />
      <LabelFilterPopover items={state.labelItems} selected={state.labels} onChange={state.setLabels} />
      <UserFilterPopover
        label="Assignee"
        items={state.assigneeItems}
        selected={state.assignee}
        onChange={state.setAssignee}
      />
      <span className="ml-2 flex min-w-0 flex-wrap gap-1">
        {author && <FilterPill item={author} isPerson onRemove={() => state.setAuthor(undefined)} />}
        {state.selectedLabelItems.map(item => (
          <FilterPill key={item.value} item={item} onRemove={() => state.removeLabel(item.value)} />
        ))}
        {assignee && <FilterPill item={assignee} isPerson onRemove={() => state.setAssignee(undefined)} />}
      </span>
    </div>
  )
}

function List({ projectId, ...state }: PrViewState & { projectId: string }) {
  const { prs, loading, error } = state
  if (prs.length > 0) return <PrVirtualList key={state.listId} projectId={projectId} {...state} />
  if (loading)
    return (
      <p role="status" className="animate-late py-10 text-center text-small text-foreground-passive">
        Loading…
      </p>
    )
  if (error) return <FailedState label="Failed to load pull requests" description={error} onRetry={state.readAgain} />
  return <EmptyState label="No pull requests" description="No pull requests available or none that match this filter" />
}

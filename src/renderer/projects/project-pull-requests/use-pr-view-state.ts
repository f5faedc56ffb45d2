import { useEffect, useState } from 'react'

import type { PullRequestFilters, PullRequestUser } from '#shared/pull-requests.ts'

import { log } from '../../core/log/index.ts'
import { queryClient } from '../../core/query-cache/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { useDebounced } from '../../core/ui/index.ts'
import { getPrSyncStore } from '../../stores/app-state/index.ts'
import { prQueryKeys, useFilterOptions, usePullRequests, type PrSort } from './pr-queries.ts'

const SEARCH_DEBOUNCE_MS = 200

export type PrStatusFilter = 'open' | 'not-open'

/** A person or a label that the list can be filtered by. */
export interface FilterItem {
  value: string
  label: string
  avatarUrl?: string
  /** Six hexadecimal digits. */
  color?: string
}

const userItem = ({ userId, displayName, userName, avatarUrl }: PullRequestUser): FilterItem => ({
  value: userId,
  label: displayName || userName,
  ...(avatarUrl && { avatarUrl }),
})

/**
 * The filters and the content of a project's list of pull requests. The filters are not saved. Only for MobX observers.
 */
export function usePrViewState(projectId: string, repositoryUrl: string | null) {
  const [status, setStatus] = useState<PrStatusFilter>('open')
  const [sort, setSort] = useState<PrSort>('newest')
  const [author, setAuthor] = useState<string>()
  const [labels, setLabels] = useState<string[]>([])
  const [assignee, setAssignee] = useState<string>()
  const [searchText, setSearchText] = useState('')
  const [isAsking, setIsAsking] = useState(false)

  const filters: PullRequestFilters = {
    status,
    ...(author && { authorUserIds: [author] }),
    ...(labels.length > 0 && { labelNames: labels }),
    ...(assignee && { assigneeUserIds: [assignee] }),
  }
  const searchQuery = useDebounced(searchText, SEARCH_DEBOUNCE_MS) || undefined
  const { refresh, dataUpdatedAt, ...list } = usePullRequests(projectId, repositoryUrl, { filters, sort, searchQuery })

  const { data: options } = useFilterOptions(projectId, repositoryUrl)
  useEffect(() => {
    // New pull requests can have new authors and labels.
    if (repositoryUrl && dataUpdatedAt > 0)
      void queryClient.invalidateQueries({ queryKey: prQueryKeys.filterOptions(repositoryUrl) })
  }, [repositoryUrl, dataUpdatedAt])
  const authorItems = options?.authors.map(userItem) ?? []
  const assigneeItems = options?.assignees.map(userItem) ?? []
  const labelItems = (options?.labels ?? []).map(({ name, color }): FilterItem => ({
    value: name,
    label: name,
    ...(color && { color }),
  }))

  const ask = async (request: () => Promise<unknown>) => {
    setIsAsking(true)
    try {
      await request()
    } catch (error) {
      log.warn('Failed to sync pull requests', error)
    } finally {
      setIsAsking(false)
    }
  }
  const forceFullSync = async () => {
    await rpc.pullRequests.forceFullSyncPullRequests(projectId)
    await queryClient.invalidateQueries({ queryKey: ['pull-requests', projectId] })
  }
  const isSyncing = repositoryUrl !== null && getPrSyncStore(projectId)?.isSyncing(repositoryUrl) === true

  return {
    ...list,
    /** Changes with the filters, so that a different list starts at its top. */
    listId: JSON.stringify([filters, sort, searchQuery]),
    status,
    sort,
    author,
    labels,
    assignee,
    searchText,
    handleStatusChange: setStatus,
    handleSortChange: (value: PrSort | null) => value && setSort(value),
    setAuthor,
    setLabels,
    setAssignee,
    setSearchText,
    authorItems,
    labelItems,
    assigneeItems,
    selectedAuthorItem: authorItems.find(({ value }) => value === author),
    selectedLabelItems: labelItems.filter(({ value }) => labels.includes(value)),
    selectedAssigneeItem: assigneeItems.find(({ value }) => value === assignee),
    removeLabel: (name: string) => setLabels(labels.filter(label => label !== name)),
    syncing: isAsking || isSyncing,
    handleRefresh: () => ask(refresh),
    handleForceFullSync: () => ask(forceFullSync),
  }
}

import { useInfiniteQuery, useQuery } from '@tanstack/react-query'

import type { PullRequest, PullRequestFilters, PullRequestListOptions } from '#shared/pull-requests.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { dataOf, rpc } from '../../core/rpc/index.ts'

const PAGE_SIZE = 50
const FILTER_OPTIONS_STALE_MS = 60_000

export type PrSort = NonNullable<PullRequestListOptions['sort']>

/** `wireQueryInvalidation` matches the first and third part of these keys to reload all lists of a repository. */
export const prQueryKeys = {
  list: (projectId: string, repositoryUrl: string | null) => ['pull-requests', projectId, repositoryUrl],
  listFull: (
    projectId: string,
    repositoryUrl: string | null,
    filters: PullRequestFilters,
    sort: PrSort,
    searchQuery: string | undefined,
  ) => [...prQueryKeys.list(projectId, repositoryUrl), filters, sort, searchQuery],
  filterOptions: (repositoryUrl: string | null) => ['pr-filter-options', repositoryUrl],
}

interface PrListQuery {
  filters: PullRequestFilters
  sort: PrSort
  searchQuery?: string
  enabled?: boolean
}

const NONE: PullRequest[] = []

/** Loads a repository's pull requests from the database, page by page. */
export function usePullRequests(
  projectId: string,
  repositoryUrl: string | null,
  { filters, sort, searchQuery, enabled = true }: PrListQuery,
) {
  const query = useInfiniteQuery({
    queryKey: prQueryKeys.listFull(projectId, repositoryUrl, filters, sort, searchQuery),
    queryFn: async ({ pageParam: offset }) => {
      const options = { limit: PAGE_SIZE, offset, filters, sort, searchQuery, repositoryUrl: repositoryUrl! }
      const { prs } = dataOf(await rpc.pullRequests.listPullRequests(projectId, options))
      return { prs, nextOffset: prs.length === PAGE_SIZE ? offset + PAGE_SIZE : undefined }
    },
    initialPageParam: 0,
    getNextPageParam: ({ nextOffset }) => nextOffset,
    // A new pull request shifts the others, so one of them can appear on two pages. Duplicates are removed here.
    select: ({ pages }) => [...new Map(pages.flatMap(({ prs }) => prs.map(pr => [pr.url, pr] as const))).values()],
    enabled: enabled && Boolean(projectId && repositoryUrl),
    staleTime: 0,
  })
  const { data: prs = NONE, isLoading: loading, error, dataUpdatedAt, refetch } = query
  const { isFetchingNextPage, hasNextPage, fetchNextPage } = query

  /** Starts a sync with GitHub. Its results arrive later, through events. */
  const refresh = async () => {
    await rpc.pullRequests.syncPullRequests(projectId)
    await queryClient.invalidateQueries({ queryKey: prQueryKeys.list(projectId, repositoryUrl) })
    await queryClient.invalidateQueries({ queryKey: prQueryKeys.filterOptions(repositoryUrl) })
  }
  const list = { prs, loading, error: error?.message, readAgain: () => void refetch() }
  return { ...list, dataUpdatedAt, isFetchingNextPage, hasNextPage, fetchNextPage, refresh }
}

/** Loads the authors, assignees and labels of the project's pull requests. */
export function useFilterOptions(projectId: string, repositoryUrl: string | null) {
  return useQuery({
    queryKey: prQueryKeys.filterOptions(repositoryUrl),
    queryFn: async () => dataOf(await rpc.pullRequests.getFilterOptions(projectId)),
    enabled: repositoryUrl !== null,
    staleTime: FILTER_OPTIONS_STALE_MS,
  })
}

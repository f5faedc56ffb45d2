import { useQuery } from '@tanstack/react-query'
import { useState } from 'react'

import {
  ISSUE_PROVIDER_CAPABILITIES,
  shortestSearchTerm,
  type Issue,
  type IssueListResult,
  type IssueProviderType,
} from '#shared/issues.ts'

import { rpc } from '../../core/rpc/index.ts'
import { useDebounced } from '../../core/ui/index.ts'
import { ISSUE_PROVIDER_ORDER, useIntegrationsContext } from '../integrations/index.ts'

const INITIAL_FETCH_LIMIT = 50
const SEARCH_LIMIT = 20
/** Longer than most people take for the next letter, because each search is a request to the tracker. */
const SEARCH_DEBOUNCE_MS = 300
const LIST_STALE_MS = 60_000
const SEARCH_STALE_MS = 30_000

const NONE: Issue[] = []

export interface IssuePlace {
  projectId?: string
  /** The project's folder. */
  projectPath: string
  /** The address of the repository on GitHub, or an empty text if it is elsewhere. */
  repositoryUrl: string
}

function issuesOf(answer: IssueListResult): Issue[] {
  if (answer.success) return answer.issues
  throw new Error(answer.error || 'Failed to load issues.')
}

/** Loads a tracker's newest issues, or those that match the search term. */
export function useIssues(provider: IssueProviderType | undefined, place: IssuePlace) {
  const [searchTerm, setSearchTerm] = useState('')
  const term = useDebounced(searchTerm, SEARCH_DEBOUNCE_MS).trim()
  const isSearch = provider !== undefined && term.length >= shortestSearchTerm(provider)
  const key = [provider, place.projectId ?? '', place.projectPath, place.repositoryUrl]

  const list = useQuery({
    queryKey: ['issues:initial', ...key, INITIAL_FETCH_LIMIT],
    queryFn: async () => issuesOf(await rpc.issues.listIssues(provider!, { limit: INITIAL_FETCH_LIMIT, ...place })),
    enabled: provider !== undefined,
    staleTime: LIST_STALE_MS,
  })
  const search = useQuery({
    queryKey: ['issues:search', ...key, term, SEARCH_LIMIT],
    queryFn: async () =>
      issuesOf(await rpc.issues.searchIssues(provider!, { limit: SEARCH_LIMIT, searchTerm: term, ...place })),
    enabled: isSearch,
    staleTime: SEARCH_STALE_MS,
    // The issues of another tracker would stand under this one's name.
    placeholderData: (issues, query) => (query?.queryKey[1] === provider ? issues : undefined),
  })
  const shown = isSearch ? search : list
  return {
    issues: shown.data ?? NONE,
    isLoading: list.isLoading,
    isSearching: isSearch && search.isFetching,
    /** True while the listed issues do not belong to the current search term yet. */
    isBehind: searchTerm.trim() !== term || shown.isLoading || shown.isPlaceholderData,
    error: shown.error?.message,
    retry: () => void shown.refetch(),
    searchTerm,
    setSearchTerm,
  }
}

function canServe(provider: IssueProviderType, { projectPath, repositoryUrl }: IssuePlace): boolean {
  const { requiresProjectPath, requiresRepositoryUrl } = ISSUE_PROVIDER_CAPABILITIES[provider]
  return (!requiresProjectPath || projectPath !== '') && (!requiresRepositoryUrl || repositoryUrl !== '')
}

/** Lists and searches the issues of one tracker. Only connected trackers that support the project are offered. */
export function useIssueSearch(repositoryUrl: string, projectPath = '', projectId?: string) {
  const [chosen, setSelectedIssueProvider] = useState<IssueProviderType>()
  const [shown, setShown] = useState<IssueProviderType>()
  const { connections } = useIntegrationsContext()
  const isChecking = Object.values(connections).some(connection => connection.isChecking)
  const place = { projectId, projectPath, repositoryUrl }
  const serving = ISSUE_PROVIDER_ORDER.filter(provider => canServe(provider, place))
  const connected = serving.filter(provider => connections[provider].status?.connected)
  // If no tracker can be reached, use one with an error, so that its list can show the error.
  const usable = connected.length > 0 ? connected : serving.filter(provider => connections[provider].status?.error)
  const issueProvider = [chosen, shown].find(provider => provider && usable.includes(provider)) ?? usable[0]
  // A tracker that answers later must not replace the list that is already shown.
  if (issueProvider !== shown) setShown(issueProvider)
  const { isLoading, isSearching, setSearchTerm, ...list } = useIssues(issueProvider, place)
  return {
    ...list,
    issueProvider,
    hasAnyIntegration: usable.length > 0,
    /** True until the first tracker has answered. */
    isChecking: isChecking && usable.length === 0,
    isProviderLoading: isChecking || isLoading || isSearching,
    isProviderDisabled: (provider: IssueProviderType) => !usable.includes(provider),
    connectedProviderCount: usable.length,
    handleSetSearchTerm: (term: string) => issueProvider && setSearchTerm(term),
    setSelectedIssueProvider,
  }
}

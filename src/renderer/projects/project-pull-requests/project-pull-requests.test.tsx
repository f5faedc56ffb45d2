import '../../../../tests/support/still-page.ts'
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'

import { prSyncProgressChannel, type PrSyncProgress } from '#shared/events.ts'
import type { PullRequestUser } from '#shared/pull-requests.ts'
import { err, ok } from '#shared/result.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { testProject } from '../../core/rpc/test-records.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { appState, getRepositoryStore } from '../../stores/app-state/index.ts'
import { PrSyncStatusCard } from './pr-sync-status-card.tsx'
import { PullRequestView } from './pull-request-view.tsx'

const repositoryUrl = 'https://github.com/ada/app'
const user = (userId: string): PullRequestUser => ({
  userId,
  userName: userId,
  displayName: null,
  avatarUrl: null,
  url: null,
  userUpdatedAt: null,
  userCreatedAt: null,
})
const main = connectMainProcess({
  'projects.getProjects': () => [testProject('p', { name: 'app', path: '/app' })],
  'projects.openProject': () => ok(),
  'projects.getProjectSettings': () => ({ preservePatterns: [] }),
  'repository.getLocalBranches': () => ({ localBranches: [], currentBranch: 'main', isUnborn: false }),
  'repository.getRemoteBranches': () => ({
    remoteBranches: [],
    remotes: [{ name: 'origin', url: `${repositoryUrl}.git` }],
    gitDefaultBranch: 'main',
  }),
  'tasks.getTasks': () => [],
  'tasks.getLiveTasks': () => [],
  'github.getStatus': () => ({ authenticated: true, user: null, tokenSource: 'cli' }),
  'pullRequests.listPullRequests': () => ok({ prs: [], totalCount: 0 }),
  'pullRequests.getFilterOptions': () => ok({ authors: [user('ada'), user('eve')], labels: [], assignees: [] }),
})

beforeAll(async () => {
  await appState.projects.load()
  await vi.waitFor(() => expect(getRepositoryStore('p')).toBeDefined())
  await getRepositoryStore('p')?.remoteData.load()
})
beforeEach(() => queryClient.clear())
afterEach(cleanup)

const show = (element: React.ReactNode) =>
  render(<QueryClientProvider client={queryClient}>{element}</QueryClientProvider>)
const lists = () => main.asked('pullRequests.listPullRequests').map(([, options]) => options)

test('the list is requested with the chosen filters, once the person has stopped typing', async () => {
  show(<PullRequestView projectId="p" />)
  await screen.findByText('No pull requests')
  const before = lists().length
  const search = screen.getByRole('textbox', { name: 'Search pull requests' })
  for (const value of ['a', 'ab', 'abc']) fireEvent.change(search, { target: { value } })
  await vi.waitFor(() => expect(lists()).toHaveLength(before + 1))
  expect(lists().at(-1)).toMatchObject({ searchQuery: 'abc', filters: { status: 'open' }, offset: 0, repositoryUrl })

  const author = () => screen.getByRole('combobox', { name: 'Author' })
  fireEvent.click(author())
  fireEvent.click(await screen.findByRole('option', { name: 'ada' }))
  fireEvent.click(screen.getByRole('option', { name: 'eve' }))
  await vi.waitFor(() => expect(lists().at(-1)?.filters).toEqual({ status: 'open', authorUserIds: ['eve'] }))
  fireEvent.click(screen.getByRole('option', { name: 'eve' }))
  fireEvent.click(screen.getByRole('button', { name: 'Closed', hidden: true }))
  await vi.waitFor(() => expect(lists().at(-1)?.filters).toEqual({ status: 'not-open' }))
})

test('a failed load shows the error and can be retried', async () => {
  const answer = main.answers['pullRequests.listPullRequests']
  main.answers['pullRequests.listPullRequests'] = () => err({ type: 'list_failed', message: 'database is locked' })
  show(<PullRequestView projectId="p" />)
  await screen.findByText('database is locked')
  main.answers['pullRequests.listPullRequests'] = answer
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('No pull requests')
})

test('the card shows the progress of a sync, and disappears when it is done', async () => {
  const { container } = show(<PrSyncStatusCard projectId="p" repositoryUrl={repositoryUrl} />)
  const tell = (progress: Partial<PrSyncProgress>) =>
    act(() => main.tell(prSyncProgressChannel.name, { remoteUrl: repositoryUrl, kind: 'full', ...progress }))
  const text = () => container.textContent

  tell({ status: 'running', synced: 25, total: 300 })
  expect(text()).toBe('Full syncSyncing PRs: 25 / 300Cancel')
  tell({ status: 'running', kind: 'incremental' })
  expect(text()).toBe('Incremental syncSyncing PRs…Cancel')
  fireEvent.click(screen.getByRole('button', { name: 'Cancel' }))
  expect(main.asked('pullRequests.cancelSync')).toEqual([[repositoryUrl]])
  tell({ status: 'cancelled' })
  expect(text()).toBe('Full syncSync cancelledResume')
  tell({ status: 'error' })
  expect(text()).toBe('Sync failedUnknown errorRetry')
  tell({ status: 'running', remoteUrl: 'https://github.com/ada/other' })
  expect(text()).toContain('Sync failed')
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(text()).toBe('')
  tell({ status: 'done' })
  expect(text()).toBe('Sync complete')
  await vi.waitFor(() => expect(text()).toBe(''), 5000)
})

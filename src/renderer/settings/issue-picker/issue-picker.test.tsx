import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, expect, test, vi } from 'vitest'

import { ISSUE_PROVIDER_CAPABILITIES, type Issue, type IssueConnectionStatus } from '#shared/issues.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { IntegrationsProvider } from '../integrations/index.ts'
import { useIssueSearch } from './index.ts'

afterEach(() => {
  cleanup()
  queryClient.clear()
})

const wrapper = ({ children }: { children: ReactNode }) => (
  <QueryClientProvider client={queryClient}>
    <IntegrationsProvider>{children}</IntegrationsProvider>
  </QueryClientProvider>
)

test('a tracker that answers late does not replace the one whose issues are listed', async () => {
  let answerLinear: (status: IssueConnectionStatus) => void
  const linear = new Promise<IssueConnectionStatus>(resolve => (answerLinear = resolve))
  connectMainProcess({
    'issues.checkConnection': provider =>
      provider === 'linear'
        ? linear
        : { connected: provider === 'jira', capabilities: ISSUE_PROVIDER_CAPABILITIES[provider] },
    'issues.listIssues': () => ({ success: true, issues: [] }),
  })
  const { result } = renderHook(() => useIssueSearch('', '/app'), { wrapper })
  await vi.waitFor(() => expect(result.current.issueProvider).toBe('jira'))
  await act(async () => answerLinear({ connected: true, capabilities: ISSUE_PROVIDER_CAPABILITIES.linear }))
  await vi.waitFor(() => expect(result.current.connectedProviderCount).toBe(2))
  expect(result.current.issueProvider).toBe('jira')
  act(() => result.current.setSelectedIssueProvider('linear'))
  expect(result.current.issueProvider).toBe('linear')
})

test('found issues stay while the next search runs, but not under the name of another tracker', async () => {
  const found: Issue = { provider: 'jira', identifier: 'APP-1', title: 'Crash', url: '', fetchedAt: '' }
  const main = connectMainProcess({
    'issues.checkConnection': provider => ({
      connected: ['jira', 'linear'].includes(provider),
      capabilities: ISSUE_PROVIDER_CAPABILITIES[provider],
    }),
    'issues.listIssues': () => ({ success: true, issues: [] }),
    'issues.searchIssues': () => ({ success: true, issues: [found] }),
  })
  const { result } = renderHook(() => useIssueSearch('', '/app'), { wrapper })
  await vi.waitFor(() => expect(result.current.connectedProviderCount).toBe(2))
  act(() => result.current.setSelectedIssueProvider('jira'))
  act(() => result.current.handleSetSearchTerm('cra'))
  await vi.waitFor(() => expect(result.current.issues).toEqual([found]))

  main.hold('issues.searchIssues')
  act(() => result.current.handleSetSearchTerm('cras'))
  await vi.waitFor(() => expect(main.asked('issues.searchIssues')).toHaveLength(2))
  expect([result.current.issues, result.current.isBehind]).toEqual([[found], true])
  act(() => result.current.setSelectedIssueProvider('linear'))
  expect([result.current.issues, result.current.isBehind]).toEqual([[], true])
})

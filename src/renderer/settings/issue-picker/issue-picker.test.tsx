import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, renderHook } from '@testing-library/react'
import type { ReactNode } from 'react'
import { afterEach, expect, test, vi } from 'vitest'

import { ISSUE_PROVIDER_CAPABILITIES, type IssueConnectionStatus } from '#shared/issues.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { IntegrationsProvider } from '../integrations/index.ts'
import { useIssueSearch } from './index.ts'

afterEach(cleanup)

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
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={queryClient}>
      <IntegrationsProvider>{children}</IntegrationsProvider>
    </QueryClientProvider>
  )
  const { result } = renderHook(() => useIssueSearch('', '/app'), { wrapper })
  await vi.waitFor(() => expect(result.current.issueProvider).toBe('jira'))
  await act(async () => answerLinear({ connected: true, capabilities: ISSUE_PROVIDER_CAPABILITIES.linear }))
  await vi.waitFor(() => expect(result.current.connectedProviderCount).toBe(2))
  expect(result.current.issueProvider).toBe('jira')
  act(() => result.current.setSelectedIssueProvider('linear'))
  expect(result.current.issueProvider).toBe('linear')
})

import { QueryClientProvider } from '@tanstack/react-query'
import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'

import { ISSUE_PROVIDER_CAPABILITIES } from '#shared/issues.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { IntegrationsProvider } from './index.ts'
import { IntegrationsCard } from './integrations-card.tsx'

test('a tracker that cannot be reached says why, and can be disconnected', async () => {
  const reason = 'Could not connect to api.linear.app.'
  let error: string | undefined = reason
  const main = connectMainProcess({
    'issues.checkConnection': provider => ({
      connected: false,
      error: provider === 'linear' ? error : undefined,
      capabilities: ISSUE_PROVIDER_CAPABILITIES[provider],
    }),
    'linear.clearToken': () => {
      error = undefined
      return { success: true }
    },
  })
  render(
    <QueryClientProvider client={queryClient}>
      <IntegrationsProvider>
        <IntegrationsCard />
      </IntegrationsProvider>
    </QueryClientProvider>,
  )
  await screen.findByText(reason)
  await screen.findByRole('button', { name: 'Connect Jira' })
  fireEvent.click(screen.getByRole('button', { name: 'Disconnect Linear' }))
  await screen.findByRole('button', { name: 'Connect Linear' })
  await waitFor(() => expect(screen.queryByText(reason)).toBeNull())
  expect(main.asked('linear.clearToken')).toHaveLength(1)
})

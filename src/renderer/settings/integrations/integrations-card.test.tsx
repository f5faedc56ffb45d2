import { QueryClientProvider } from '@tanstack/react-query'
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import type { ReactNode } from 'react'
import { beforeEach, expect, test, vi } from 'vitest'

import { ISSUE_PROVIDER_CAPABILITIES } from '#shared/issues.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess } from '../../core/rpc/testing.ts'
import { Dialog } from '../../core/ui/index.ts'
import { IntegrationsProvider } from './index.ts'
import { IntegrationsCard } from './integrations-card.tsx'
import { IntegrationSetupModal } from './setup-dialog.tsx'

beforeEach(() => {
  cleanup()
  queryClient.clear()
})

const renderCard = (more?: ReactNode) =>
  render(
    <QueryClientProvider client={queryClient}>
      <IntegrationsProvider>
        <IntegrationsCard />
        {more}
      </IntegrationsProvider>
    </QueryClientProvider>,
  )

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
  renderCard()
  await screen.findByText(reason)
  await screen.findByRole('button', { name: 'Connect Jira' })
  fireEvent.click(screen.getByRole('button', { name: 'Disconnect Linear' }))
  await screen.findByRole('button', { name: 'Connect Linear' })
  await waitFor(() => expect(screen.queryByText(reason)).toBeNull())
  expect(main.asked('linear.clearToken')).toHaveLength(1)
})

test('a slow tracker can be cancelled in its dialog and in the list, and nothing is said to have failed', async () => {
  const main = connectMainProcess({
    'issues.checkConnection': provider => ({ connected: false, capabilities: ISSUE_PROVIDER_CAPABILITIES[provider] }),
    'linear.saveToken': () =>
      new Promise(resolve => {
        main.answers['issues.cancelConnecting'] = () => resolve({ success: false, error: 'Cancelled' })
      }),
  })
  const onClose = vi.fn<() => void>()
  renderCard(
    <Dialog open>
      <IntegrationSetupModal integration="linear" onSuccess={() => {}} onClose={onClose} />
    </Dialog>,
  )
  const button = (name: string) => screen.findByRole('button', { name })
  fireEvent.change(await screen.findByLabelText('Linear API key'), { target: { value: 'key' } })
  for (const cancel of ['Cancel', 'Cancel connecting Linear']) {
    fireEvent.click(await button('Connect'))
    await button('Cancel connecting Linear')
    fireEvent.click(await button(cancel))
    await button('Connect Linear')
    expect(screen.queryByRole('alert')).toBeNull()
  }
  expect(onClose).toHaveBeenCalledTimes(1)
  expect(main.asked('issues.cancelConnecting')).toEqual([['linear'], ['linear']])
})

test('a tracker counts as connected once it has accepted the key, however long it takes to tell more', async () => {
  const main = connectMainProcess({
    'issues.checkConnection': provider => ({ connected: false, capabilities: ISSUE_PROVIDER_CAPABILITIES[provider] }),
    'linear.saveToken': () => ({ success: true }),
  })
  const onSuccess = vi.fn<() => void>()
  renderCard(
    <Dialog open>
      <IntegrationSetupModal integration="linear" onSuccess={onSuccess} onClose={() => {}} />
    </Dialog>,
  )
  fireEvent.change(await screen.findByLabelText('Linear API key'), { target: { value: 'key' } })
  const status = main.hold('issues.checkConnection')
  fireEvent.click(await screen.findByRole('button', { name: 'Connect' }))
  await screen.findByRole('button', { name: 'Disconnect Linear' })
  await waitFor(() => expect(onSuccess).toHaveBeenCalledTimes(1))
  status.release()
})

import { render, screen } from '@testing-library/react'
import { expect, test } from 'vitest'

import type { PullRequest } from '#shared/pull-requests.ts'
import { ok } from '#shared/result.ts'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { PrChecksList } from './checks-list.tsx'

test('a pull request only counts as one without checks when they have been read', async () => {
  const main = connectMainProcess({ 'pullRequests.syncChecks': () => ok({ hasRunning: false }) })
  const { release } = main.hold('pullRequests.syncChecks')
  render(<PrChecksList pr={{ url: 'u', headRefOid: 'head', checks: [] as unknown[] } as PullRequest} />)
  await screen.findByRole('status', { name: 'Loading' })
  expect(screen.queryByText('No checks')).toBeNull()
  release()
  await screen.findByText('No checks')
})

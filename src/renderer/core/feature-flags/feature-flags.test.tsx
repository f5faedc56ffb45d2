import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { FeatureFlagProvider, useFeatureFlag } from './index.ts'

let flags: Record<string, boolean>
let hasKeyAndHost: boolean
const getFeatureFlags = vi.fn(() => flags)

beforeEach(() => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  getFeatureFlags.mockClear()
  flags = {}
  vi.stubGlobal('tolvan', {
    invoke: (channel: string) =>
      Promise.resolve(channel === 'telemetry.getFeatureFlags' ? getFeatureFlags() : { status: { hasKeyAndHost } }),
  })
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const Flag = () => <output>{String(useFeatureFlag('workspace-provider'))}</output>
const show = () =>
  render(
    <QueryClientProvider client={new QueryClient()}>
      <FeatureFlagProvider>
        <Flag />
      </FeatureFlagProvider>
    </QueryClientProvider>,
  )
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const shown = () => screen.getByRole('status').textContent

test('a flag is off until the main process has loaded the flags, and is then no longer requested', async () => {
  hasKeyAndHost = true
  show()
  await pass(100)
  expect(shown()).toBe('false')
  flags = { 'workspace-provider': true }
  await pass(2000)
  expect(shown()).toBe('true')
  const asked = getFeatureFlags.mock.calls.length
  await pass(10_000)
  expect(getFeatureFlags).toHaveBeenCalledTimes(asked)
})

test('a build that never gets flags requests them once', async () => {
  hasKeyAndHost = false
  show()
  await pass(10_000)
  expect(getFeatureFlags).toHaveBeenCalledOnce()
  expect(shown()).toBe('false')
})

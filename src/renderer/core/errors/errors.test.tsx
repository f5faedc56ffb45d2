import { fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { askForFocus, isWaiting } from '../focus/index.ts'
import { modalStore } from '../modals/index.ts'
import { classOf, severityOf } from './classify.ts'
import { errorTracking } from './error-tracking.ts'
import { ErrorBoundary, trackUnhandledErrors } from './index.ts'

const invoke = vi.fn<(channel: string, ...args: unknown[]) => Promise<unknown>>()
let now = 0

beforeEach(() => {
  now += 10_000
  vi.useFakeTimers({ toFake: ['Date'], now })
  invoke.mockReset().mockResolvedValue({ status: { session_id: null } })
  vi.stubGlobal('tolvan', { invoke })
})
afterEach(() => void vi.useRealTimers())

async function reported(count: number): Promise<Record<string, unknown>[]> {
  const calls = () => invoke.mock.calls.filter(([channel]) => channel === 'telemetry.capture')
  await vi.waitFor(() => expect(calls()).toHaveLength(count))
  return calls().map(([, event]) => (event as { properties: Record<string, unknown> }).properties)
}

test('unhandled errors are reported, but only the first of a burst', async () => {
  expectLogged(/\[ErrorTracking\] Unhandled Promise Rejection/, /\[ErrorTracking\] x is undefined/)
  trackUnhandledErrors()
  dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: undefined }))
  vi.setSystemTime(now + 50)
  errorTracking.captureException('lost')
  vi.setSystemTime(now + 120)
  dispatchEvent(new ErrorEvent('error', { message: 'x is undefined', lineno: 7 }))
  const [first, second] = await reported(2)
  expect(first).toMatchObject({
    $exception_message: 'Unhandled Promise Rejection',
    $exception_type: 'unhandled_rejection',
    severity: 'high',
    session_errors: 1,
  })
  expect(second).toMatchObject({
    $exception_type: 'unhandled_error',
    $exception_fingerprint: 'global_unknown_type_error',
    lineno: 7,
    session_errors: 2,
  })
})

test('a report contains no secrets, and only the beginning of long values', async () => {
  expectLogged(/\[ErrorTracking\] yyy/)
  const ring: Record<string, unknown> = {}
  ring.self = ring
  const secrets = { apiKey: 'a', authHeader: 'b', sessionToken: 'c' }
  const context = { ...secrets, ring, request: { text: 'x'.repeat(500) }, task_id: 't', none: null }
  errorTracking.captureException(new Error('y'.repeat(900)), context)
  const [report] = await reported(1)
  for (const name of [...Object.keys(secrets), 'ring', 'none']) expect(report).not.toHaveProperty(name)
  expect([report!.request, report!.$exception_message].map(text => String(text).length)).toEqual([200, 500])
})

test.each([
  ['fetch of undefined', 'network_error', 'medium'],
  ['Cannot read properties of undefined', 'type_error', 'high'],
  ['Maximum update depth exceeded', 'unknown_error', 'critical'],
  ['ResizeObserver loop', 'unknown_error', 'low'],
])('"%s" is a %s of %s severity', (message, kind, severity) => {
  expect([classOf(message), severityOf(message, undefined)]).toEqual([kind, severity])
})

test('a screen that fails to render shows an error, and reloads without the saved state', async () => {
  expectLogged(/Error: no such tab/, /\[ErrorTracking\] no such tab/)
  const reload = vi.spyOn(location, 'reload').mockImplementation(() => {})
  const Broken = () => {
    throw new Error('no such tab')
  }
  askForFocus('task')
  modalStore.setModal('feedbackModal', {})
  render(
    <ErrorBoundary>
      <Broken />
    </ErrorBoundary>,
  )
  expect(screen.getByRole('alert').textContent).toContain('no such tab')
  // Otherwise, Enter would not press the button.
  expect(isWaiting()).toBe(false)
  expect(await reported(1)).toMatchObject([{ $exception_type: 'render_error', severity: 'critical', component: 'App' }])

  invoke.mockImplementation(channel => {
    expect([channel, reload.mock.calls.length]).toEqual(['viewState.reset', 0])
    return Promise.reject(new Error('locked'))
  })
  fireEvent.click(screen.getByRole('button', { name: 'Reload' }))
  await vi.waitFor(() => expect(reload).toHaveBeenCalledTimes(1))
})

import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import type { AccountSession } from '#shared/account.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess, type Answers } from '../../core/rpc/testing.ts'
import { Toaster } from '../../core/toast/index.ts'
import { AccountTab } from './account-tab.tsx'
import { account } from './account.ts'

const NOBODY: AccountSession = { user: null, isSignedIn: false, hasAccount: false, onboardingCompleted: false }
const ADA: AccountSession = {
  user: { userId: 'a', username: 'ada', avatarUrl: '', email: 'ada@example.com' },
  isSignedIn: true,
  hasAccount: true,
  onboardingCompleted: false,
}

afterEach(() => {
  cleanup()
  queryClient.clear()
  account.signIn.leave()
  vi.useRealTimers()
})

async function show(session: AccountSession, answers: Answers = {}) {
  const main = connectMainProcess({
    'account.getSession': () => session,
    'account.checkHealth': () => true,
    'account.isKeptHere': () => false,
    ...answers,
  })
  await account.signIn.checkSession()
  const { container } = render(
    <QueryClientProvider client={queryClient}>
      <AccountTab />
      <Toaster />
    </QueryClientProvider>,
  )
  await act(async () => {})
  return { main, text: () => container.textContent }
}

test.each<[string, AccountSession, string, Answers]>([
  ['signed in', ADA, 'Connected as @adaada@example.com Sign Out', {}],
  [
    'signed out',
    { ...NOBODY, hasAccount: true },
    'Session expiredSign in again to reconnect your Tolvan account. Sign In',
    {},
  ],
  [
    'new',
    NOBODY,
    'Tolvan AccountCreate a Tolvan account to automatically connect GitHub using OAuth2. Create Account',
    {},
  ],
  [
    'new, without a hosted service',
    NOBODY,
    'Tolvan AccountYour account stays on this computer. It needs no password. Create Account',
    { 'account.isKeptHere': () => true },
  ],
  [
    'out of reach',
    { ...NOBODY, hasAccount: true },
    'Session expiredSign in again to reconnect your Tolvan account.Tolvan server is currently unavailable. Please try again later.',
    { 'account.checkHealth': () => false },
  ],
])('the tab of somebody who is %s', async (_, session, expected, answers) => {
  const { text } = await show(session, answers)
  await vi.waitFor(() => expect(text()).toBe(expected))
})

test('a sign-in shows why it failed, and can be started again while the browser is silent', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const ends: ((answer: { success: false; error: string }) => void)[] = []
  const { main } = await show(NOBODY, {
    'account.signIn': () => new Promise(resolve => ends.push(resolve)),
  })
  const press = () => act(async () => screen.getByRole('button').click())
  await press()
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Creating account...' }).disabled).toBe(true)
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  await press()
  expect(main.asked('account.signIn')).toHaveLength(2)
  // The main process cancels the first one, which is no news.
  await act(async () => ends[0]?.({ success: false, error: 'cancelled' }))
  expect(screen.queryByRole('alert')).toBeNull()
  await act(async () => ends[1]?.({ success: false, error: '' }))
  await vi.waitFor(() => expect(screen.getByRole('alert').textContent).toBe('Sign in failed'))
})

test('each session that the service has ended says so, and where to sign in again', async () => {
  let session = ADA
  const { main } = await show(session, { 'account.getSession': () => session })
  const told = () => document.querySelectorAll('[data-slot=toast]').length
  // The service can end it before the window listens.
  session = { ...NOBODY, hasAccount: true }
  account.start()
  await vi.waitFor(() => expect(told()).toBe(1))
  session = ADA
  await act(async () => main.tell('account:sessionRefreshed', {}))
  await vi.waitFor(() => expect(told()).toBe(0))
  session = { ...NOBODY, hasAccount: true }
  await act(async () => main.tell('account:sessionExpired', {}))
  await vi.waitFor(() => expect(told()).toBe(1))
  const inToast = screen.getAllByRole('button', { name: 'Sign In' }).at(-1)
  await act(async () => inToast?.click())
  expect(main.asked('account.signIn')).toHaveLength(1)
})

import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, test, vi } from 'vitest'

import type { AccountSession } from '#shared/account.ts'

import { queryClient } from '../../core/query-cache/index.ts'
import { connectMainProcess, type Answers } from '../../core/rpc/testing.ts'
import { account } from '../../settings/account/index.ts'
import { Onboarding } from './onboarding.tsx'
import { STEPS, type StepId } from './steps.ts'

const NOBODY: AccountSession = { user: null, isSignedIn: false, hasAccount: false, onboardingCompleted: false }
const ADA: AccountSession = {
  user: { userId: 'ada', username: 'ada', avatarUrl: '', email: 'ada@example.com' },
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

async function show(steps: readonly StepId[], session: AccountSession, answers: Answers = {}) {
  const main = connectMainProcess({
    'account.getSession': () => session,
    'account.isKeptHere': () => false,
    'telemetry.getStatus': () => ({ status: {} }) as never,
    ...answers,
  })
  await account.signIn.checkSession()
  const onComplete = vi.fn()
  render(
    <QueryClientProvider client={queryClient}>
      <Onboarding steps={steps} onComplete={onComplete} />
    </QueryClientProvider>,
  )
  await vi.waitFor(() => expect(screen.queryByText('Carregando...')).toBeNull())
  return { main, onComplete }
}

const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name })
const press = (name: string) => act(async () => button(name).click())
const heading = () => screen.getByRole('heading').textContent

async function choose(question: RegExp, option: string) {
  await act(async () => fireEvent.click(screen.getByRole('combobox', { name: question })))
  const row = await screen.findByRole('option', { name: option })
  fireEvent.pointerDown(row, { pointerType: 'mouse' })
  await act(async () => fireEvent.click(row))
}

test('somebody who wants no technical detail is done after three steps, whatever becomes of the answers', async () => {
  const { main, onComplete } = await show(STEPS.slice(1), ADA, {
    'account.saveQualification': () => Promise.reject(new Error('offline')),
    'appSettings.getWithMeta': () => ({ value: { workMode: 'dev' } }) as never,
  })
  await press('Começar')
  await choose(/construindo/, 'Outra coisa')
  await choose(/hoje/, 'Ainda estou começando com IA')
  expect(button('Continuar').disabled).toBe(true)
  await choose(/primeiro/, 'Explorar o que é possível')
  const email = screen.getByRole<HTMLInputElement>('textbox', { name: 'E-mail de contato' })
  expect(email.value).toBe('ada@example.com')
  fireEvent.change(email, { target: { value: '   ' } })
  expect(button('Continuar').disabled).toBe(true)
  fireEvent.change(email, { target: { value: ' ada@work.example ' } })
  await press('Continuar')
  expect(main.asked('account.saveQualification')).toEqual([
    [{ contactEmail: 'ada@work.example', whatBuilding: 'other', workContext: 'beginner', firstGoal: 'explore' }],
  ])

  await press('Everyday work Simplified interface, no technical jargon.')
  await press('Continue')
  expect(onComplete).toHaveBeenCalledOnce()
  expect(main.asked('appSettings.update')).toEqual([['interface', { workMode: 'everyday' }]])
  const events = () =>
    main.asked('telemetry.capture').map(([{ event, properties = {} }]) => {
      const { step, step_index: index, step_count: count } = properties
      return { event, step, index, count }
    })
  await vi.waitFor(() =>
    expect(events()).toEqual([
      { event: 'onboarding_started', count: 4 },
      { event: 'onboarding_step_completed', step: 'welcome', index: 0 },
      { event: 'onboarding_step_completed', step: 'questionnaire', index: 1 },
      { event: 'onboarding_step_completed', step: 'work-mode', index: 2 },
      { event: 'onboarding_completed' },
    ]),
  )
})

test('a sign-in that fails says why, and one that the person has left can be started again', async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true })
  const ends: ((answer: { success: false; error: string }) => void)[] = []
  const session = { ...NOBODY }
  const { main } = await show(STEPS, session, {
    'account.signIn': () => new Promise(resolve => ends.push(resolve)),
  })
  const buttons = () =>
    screen.getAllByRole<HTMLButtonElement>('button').map(each => [each.textContent.trim(), each.disabled])
  await press('Entrar com Google')
  expect(buttons()).toEqual([
    ['Entrando...', true],
    ['Entrando...', true],
  ])
  await act(() => vi.advanceTimersByTimeAsync(10_000))
  await press('Entrar com GitHub')
  expect(main.asked('account.signIn')).toEqual([['google'], ['github']])
  await act(async () => ends[0]?.({ success: false, error: 'cancelled' }))
  expect(screen.queryByRole('alert')).toBeNull()
  await act(async () => ends[1]?.({ success: false, error: '' }))
  expect(screen.getByRole('alert').textContent).toBe('Sign in failed')

  main.answers['account.signIn'] = async () => {
    Object.assign(session, ADA)
    return { success: true, user: ADA.user! }
  }
  await press('Entrar com Google')
  expect(heading()).toBe('Bem-vindo ao Tolvan.')
})

test('an account that the program keeps itself has one way in, and who is signed in meanwhile just goes on', async () => {
  const session = { ...NOBODY }
  await show(STEPS, session, { 'account.isKeptHere': () => true })
  expect(screen.getAllByRole('button').map(each => each.textContent)).toEqual(['Entrar'])
  expect(screen.getByText('Você poderá conectar o GitHub depois.')).toBeTruthy()
  Object.assign(session, ADA)
  await act(() => account.signIn.checkSession())
  expect(heading()).toBe('@ada')
  await press('Continuar')
  expect(heading()).toBe('Bem-vindo ao Tolvan.')
})

import { expect, test, vi } from 'vitest'

import { SignInStore } from './sign-in-store.ts'

interface Session {
  user: string | null
}

/** A function whose calls wait until the test answers them. */
function answeredLater<T>() {
  const answers: ((answer: T) => void)[] = []
  return { answers, ask: () => new Promise<T>(resolve => answers.push(resolve)) }
}

test('after a sign-in the session is read again, even if it was just being read', async () => {
  const { answers, ask } = answeredLater<Session>()
  const store = new SignInStore(ask)
  void store.session.load()
  const signedIn = store.signIn(async () => ({ success: true }))
  answers[0]?.({ user: null })
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  expect(store.attempt).toMatchObject({ phase: 'signing-in' })
  answers[1]?.({ user: 'ada' })
  expect(await signedIn).toBe(true)
  expect(store.attempt).toEqual({ phase: 'signed-in' })
  expect(store.session.data).toEqual({ user: 'ada' })

  // Who leaves once the service has accepted them has cancelled nothing.
  const again = store.signIn(async () => ({ success: true }))
  await vi.waitFor(() => expect(answers).toHaveLength(3))
  expect(store.leave()).toBe(false)
  answers[2]?.({ user: 'ada' })
  expect(await again).toBe(true)
})

test('an attempt that the person has left does not change the next one', async () => {
  const { answers, ask } = answeredLater<{ success: boolean; error?: string }>()
  const store = new SignInStore<Session>(async () => ({ user: null }))
  const first = store.signIn(ask)
  expect(store.leave()).toBe(true)
  const second = store.signIn(ask)
  answers[0]?.({ success: false, error: 'cancelled' })
  expect(await first).toBe(false)
  expect(store.attempt).toEqual({ phase: 'signing-in' })
  answers[1]?.({ success: false, error: 'denied' })
  expect(await second).toBe(false)
  expect(store.attempt).toEqual({ phase: 'failed', message: 'denied' })
  expect(store.leave()).toBe(false)
})

test('a sign-in fails if nobody can say who is signed in', async () => {
  const store = new SignInStore<Session>(() => Promise.reject(new Error('no answer')))
  expect(await store.signIn(async () => ({ success: true }))).toBe(false)
  expect(store.attempt).toEqual({ phase: 'failed', message: 'no answer' })
})

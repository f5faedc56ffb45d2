import { expect, test, vi } from 'vitest'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { githubConnection as github } from './index.ts'

test('whoever asks to connect again goes on with that, and not with the next step of the first request', async () => {
  const ends: ((answer: { success: false; error: string }) => void)[] = []
  const main = connectMainProcess({
    'github.getStatus': () => ({ authenticated: false, user: null, tokenSource: null }),
    // A later sign-in cancels an earlier one.
    'github.connectOAuth': () =>
      new Promise(resolve => {
        ends.at(-1)?.({ success: false, error: 'Auth cancelled' })
        ends.push(resolve)
      }),
  })
  const first = github.handleGithubConnect()
  await vi.waitFor(() => expect(ends).toHaveLength(1))
  void github.handleGithubConnect()
  await first
  expect(ends).toHaveLength(2)
  expect(github.githubLoading).toBe(true)
  expect(main.asked('github.auth')).toEqual([])
})

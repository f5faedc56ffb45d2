import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { GitRemote } from '#shared/git.ts'
import { ok } from '#shared/result.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import type { GitService } from '../git/index.ts'
import { GitFetchService } from './fetch-service.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const MINUTE = 60_000

function serviceFor(urls: string[], hasToken = false) {
  const fetch = vi.fn<GitService['fetch']>(() => Promise.resolve(ok()))
  const remotes: GitRemote[] = urls.map((url, i) => ({ name: `remote-${i}`, url }))
  const git = { fetch, getRemotes: () => Promise.resolve(remotes) }
  return { fetch, service: new GitFetchService(git, () => Promise.resolve(hasToken)) }
}

test.each([
  [['https://example.com/a'], false, true],
  [[], false, true],
  [['https://example.com/a', 'git@example.com:a'], true, false],
  [['ada@example.com:a'], true, false],
  [['github-at-work:a/b'], true, false],
  [['C:\\a', 'ext::program', 'file:///a', '../a:b'], false, true],
  [['git@GitHub.com:a/b', 'ssh://git@github.com:22/a/b'], true, true],
  [['git@github.com:a/b'], false, false],
])('remotes %j with a token: %s are fetched in the background: %s', async (urls, hasToken, isFetched) => {
  const { fetch, service } = serviceFor(urls, hasToken)
  service.start()
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  const signal = expect.any(AbortSignal)
  const unasked = [undefined, { isAsked: false, signal }]
  expect(fetch.mock.calls).toEqual(isFetched ? [unasked, unasked] : [])
  await service.fetch()
  expect(fetch).toHaveBeenLastCalledWith(undefined, { isAsked: true, signal })
  service.stop()
  await service.fetch()
  expect(vi.getTimerCount()).toBe(0)
})

test('a requested fetch delays the next one, and callers in the meantime share it', async () => {
  const { fetch, service } = serviceFor(['https://example.com/a'])
  service.start()
  await vi.advanceTimersByTimeAsync(MINUTE / 2)
  fetch.mockImplementationOnce(() => new Promise(resolve => setTimeout(() => resolve(ok()), MINUTE)))
  const answers = [service.fetch(), service.fetch()]
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(await Promise.all(answers)).toEqual([ok(), ok()])
  expect(fetch).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(MINUTE - 1)
  expect(fetch).toHaveBeenCalledTimes(2)
  await vi.advanceTimersByTimeAsync(1)
  expect(fetch).toHaveBeenCalledTimes(3)
  service.stop()
})

test('a failure is returned, and the next fetch is tried all the same', async () => {
  expectLogged(/GitFetchService: fetch threw unexpectedly/)
  const { fetch, service } = serviceFor([])
  fetch.mockRejectedValueOnce(new Error('gone'))
  expect(await service.fetch()).toEqual({ success: false, error: { type: 'error', message: 'gone' } })
  expect(await service.fetch()).toEqual(ok())
})

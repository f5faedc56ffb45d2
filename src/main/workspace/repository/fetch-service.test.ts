import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { GitRemote } from '#shared/git.ts'
import { err, ok } from '#shared/result.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { forgetRemotes, GitService } from '../git/index.ts'
import { GitFetchService } from './fetch-service.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const MINUTE = 60_000

function serviceFor(urls: string[], hasToken = false) {
  const fetch = vi.fn<GitService['fetch']>(() => Promise.resolve(ok()))
  const remotes: GitRemote[] = urls.map((url, i) => ({ name: `remote-${i}`, url }))
  const git = { fetch, getRemotes: () => Promise.resolve(remotes) }
  const repository = { getConfiguredRemote: () => Promise.resolve('origin') }
  return { fetch, service: new GitFetchService(git, () => Promise.resolve(hasToken), repository) }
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

test('who fetches while the program does in the background can be asked for a password afterwards', async () => {
  const { fetch, service } = serviceFor(['https://example.com/a'])
  const refused = err({ type: 'auth_failed' as const, message: 'Access was denied.' })
  fetch.mockImplementation(async (_, options) => (options?.isAsked ? ok() : refused))
  service.start()
  await vi.advanceTimersByTimeAsync(0)
  let finish = (_result: typeof refused) => {}
  fetch.mockImplementationOnce(() => new Promise(resolve => (finish = resolve)))
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  const answers = [service.fetch(), service.fetch()]
  finish(refused)
  expect(await Promise.all(answers)).toEqual([ok(), ok()])
  expect(fetch.mock.calls.map(([, options]) => options?.isAsked)).toEqual([false, false, true])
  service.stop()
})

test('the chosen remote is fetched too, whatever happened to the others', async () => {
  vi.useRealTimers()
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-chosen-remote-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const upstream = TestRepository.create(join(folder, 'upstream'))
  const repository = TestRepository.create(join(folder, 'app'))
  repository.commit('first')
  repository.git('remote', 'add', 'upstream', upstream.path)
  const ctx = new LocalExecutionContext({ root: repository.path })
  const git = new GitService(ctx, ctx, new LocalFileSystem(repository.path))
  const service = new GitFetchService(git, async () => false, { getConfiguredRemote: async () => 'upstream' })
  const fetchNext = async () => {
    forgetRemotes()
    upstream.commit('next')
    const result = await service.fetch()
    expect(repository.git('rev-parse', 'upstream/main')).toBe(upstream.head)
    return result
  }
  expect(await fetchNext()).toEqual(ok())
  repository.git('remote', 'add', 'fork', join(folder, 'gone'))
  expect(await fetchNext()).toEqual(ok())
  repository.git('remote', 'rename', 'fork', 'origin')
  const message = expect.stringMatching(/^Only "upstream" was fetched\. Another remote failed: .*no such repository/)
  expect(await fetchNext()).toEqual(err({ type: 'remote_not_found', message }))
})

test('a failure is returned, and the next fetch is tried all the same', async () => {
  expectLogged(/GitFetchService: fetch threw unexpectedly/)
  const { fetch, service } = serviceFor([])
  fetch.mockRejectedValueOnce(new Error('gone'))
  expect(await service.fetch()).toEqual({ success: false, error: { type: 'error', message: 'gone' } })
  expect(await service.fetch()).toEqual(ok())
})

import { observable, runInAction } from 'mobx'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { snapshotRegistry, viewStateCache } from './index.ts'

const invoke = vi.fn<(channel: string, ...args: unknown[]) => Promise<unknown>>()
beforeEach(() => {
  vi.useFakeTimers()
  invoke.mockReset().mockResolvedValue(null)
  vi.stubGlobal('tolvan', { invoke })
})
afterEach(() => void vi.useRealTimers())

const saved = () => invoke.mock.calls.filter(([channel]) => channel === 'viewState.save').map(([, ...args]) => args)

test('a changing snapshot is saved once a second, and only when it differs', async () => {
  const store = observable({ tabs: ['a'] })
  const stop = snapshotRegistry.register('task:1', () => ({ tabs: store.tabs }))
  const open = (...tabs: string[]) => runInAction(() => void (store.tabs = tabs))

  vi.advanceTimersByTime(5000)
  expect(saved()).toEqual([])
  open('a', 'b')
  vi.advanceTimersByTime(900)
  runInAction(() => store.tabs.push('c'))
  vi.advanceTimersByTime(99)
  expect(saved()).toEqual([])
  vi.advanceTimersByTime(1)
  expect(saved()).toEqual([['task:1', { tabs: ['a', 'b', 'c'] }]])
  expect(await viewStateCache.get('task:1')).toEqual({ tabs: ['a', 'b', 'c'] })

  open('x')
  open('a', 'b', 'c')
  vi.advanceTimersByTime(5000)
  open('y')
  stop()
  vi.advanceTimersByTime(5000)
  expect(saved()).toHaveLength(1)
})

test('the newer of two registrations saves, and continues when the older one is stopped', async () => {
  const store = observable({ old: 0, new: 0 })
  const stopOld = snapshotRegistry.register('project:1', () => ({ old: store.old }))
  const stopNew = snapshotRegistry.register('project:1', () => ({ new: store.new }))
  stopOld()
  runInAction(() => {
    store.old = 1
    store.new = 1
  })
  vi.advanceTimersByTime(1000)
  expect(saved()).toEqual([['project:1', { new: 1 }]])
  stopNew()
  expect(await viewStateCache.get('project:1')).toBeNull()
})

test('a reset is not undone by a pending change', async () => {
  const store = observable({ view: 'home' })
  snapshotRegistry.register('navigation', () => ({ view: store.view }))
  runInAction(() => void (store.view = 'broken'))
  await snapshotRegistry.reset()
  vi.advanceTimersByTime(5000)
  expect(invoke.mock.calls).toEqual([['viewState.reset']])
})

test('a snapshot is requested once, and again while there is none', async () => {
  invoke.mockResolvedValueOnce({ 'project:2': { tab: 'x' }, 'project:3': null })
  void viewStateCache.load()
  expect(await viewStateCache.get('project:2')).toEqual({ tab: 'x' })
  expect(await viewStateCache.get('project:3')).toBeNull()
  expect(invoke.mock.calls).toEqual([['viewState.getAll']])
  invoke.mockClear()

  for (const answer of [null, { tab: 'y' }, 'not asked for']) {
    invoke.mockResolvedValueOnce(answer)
    expect(await viewStateCache.get('project:4')).toEqual(answer === 'not asked for' ? { tab: 'y' } : answer)
  }
  expect(invoke).toHaveBeenCalledTimes(2)
})

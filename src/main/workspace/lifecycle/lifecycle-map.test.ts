import { expect, test, vi } from 'vitest'

import { err, ok } from '#shared/result.ts'

import { LifecycleMap } from './lifecycle-map.ts'
import { RequestQueue } from './request-queue.ts'
import { TimeoutSignal, withTimeout } from './with-timeout.ts'

test('requests at the same time share one run, and hooks are called once for each run', async () => {
  const hooks = { postProvision: vi.fn(), postTeardown: vi.fn() }
  const map = new LifecycleMap<string, string, string>(hooks)
  const bringUp = vi.fn(async () => ok('up'))
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'not-started' })
  const both = [map.provision('a', bringUp), map.provision('a', bringUp)]
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'bootstrapping' })
  expect(await map.teardown('a', async () => ok())).toBeUndefined()
  expect(await Promise.all([...both, map.provision('a', bringUp)])).toEqual([ok('up'), ok('up'), ok('up')])
  expect(bringUp).toHaveBeenCalledTimes(1)
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'ready' })

  const tearDown = vi.fn(async (value: string) => {
    expect(map.get('a')).toBe(value)
    return err('no')
  })
  expect(await Promise.all([map.teardown('a', tearDown), map.teardown('a', tearDown)])).toEqual([err('no'), err('no')])
  expect(tearDown).toHaveBeenCalledTimes(1)
  expect(map.keys()).toEqual([])
  expect(hooks.postProvision.mock.calls).toEqual([['a', 'up']])
  expect(hooks.postTeardown.mock.calls).toEqual([['a', 'up']])
})

test('a returned error is remembered until a run succeeds, but a thrown one is not', async () => {
  const map = new LifecycleMap<string, string, string>()
  const broken = () => Promise.reject(new Error('thrown'))
  await expect(map.provision('a', broken)).rejects.toThrow('thrown')
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'not-started' })
  await map.provision('a', async () => err('first'))
  expect(map.bootstrapStatus('a', error => `${error}!`)).toEqual({ status: 'error', message: 'first!' })
  await map.provision('a', async () => ok('up'))
  await expect(map.teardown('a', broken)).rejects.toThrow('thrown')
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'not-started' })
})

test('requests run in order, and equal ones in a row share one run', async () => {
  const requests = new RequestQueue()
  const story: string[] = []
  const ask = (what: string) =>
    requests.run('a', what, async () => {
      await new Promise(setImmediate)
      story.push(what)
      if (what === 'down') throw new Error('hangs')
      return story.length
    })
  const failure = expect(ask('down')).rejects.toThrow('hangs')
  expect(await Promise.all([ask('up'), ask('up')])).toEqual([2, 2])
  await failure
  expect(await ask('up')).toBe(3)
  expect(await requests.run('b', 'up', async () => 'other')).toBe('other')
})

test('a time limit ends the waiting, but not the work', async () => {
  vi.useFakeTimers()
  const waiting = expect(withTimeout(new Promise(() => {}), 600_000)).rejects.toEqual(new TimeoutSignal(600_000))
  await vi.advanceTimersByTimeAsync(600_000)
  await waiting
  expect(await withTimeout(Promise.resolve('done'), 5)).toBe('done')
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

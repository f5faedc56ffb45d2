import { expect, test, vi } from 'vitest'

import { err, ok } from '../../../shared/result.ts'
import { LifecycleMap } from './lifecycle-map.ts'
import { TimeoutSignal, withTimeout } from './with-timeout.ts'

test('requests at the same time share one run, and hooks hear of each run once', async () => {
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

test('a failure is remembered, and what was thrown is not', async () => {
  const map = new LifecycleMap<string, string, string>()
  const broken = () => Promise.reject(new Error('thrown'))
  await expect(map.provision('a', broken)).rejects.toThrow('thrown')
  expect(map.bootstrapStatus('a', String)).toEqual({ status: 'not-started' })
  await map.provision('a', async () => err('first'))
  await map.provision('a', async () => ok('up'))
  await expect(map.teardown('a', broken)).rejects.toThrow('thrown')
  expect(map.bootstrapStatus('a', error => `${error}!`)).toEqual({ status: 'error', message: 'first!' })
})

test('whoever needs the other half of a life waits for it', async () => {
  const map = new LifecycleMap<string, string, string>()
  const story: string[] = []
  const slowly = (what: string) => async () => {
    await new Promise(setImmediate)
    story.push(what)
    return ok(what)
  }
  void map.provision('a', slowly('up'))
  await map.whenProvisioned('a')
  void map.teardown('a', slowly('down'))
  await map.whenTornDown('a')
  expect(await map.provision('a', slowly('up again'))).toEqual(ok('up again'))
  expect(story).toEqual(['up', 'down', 'up again'])
})

test('a time limit ends the waiting, not the work', async () => {
  vi.useFakeTimers()
  const waiting = expect(withTimeout(new Promise(() => {}), 600_000)).rejects.toEqual(new TimeoutSignal(600_000))
  await vi.advanceTimersByTimeAsync(600_000)
  await waiting
  expect(await withTimeout(Promise.resolve('done'), 5)).toBe('done')
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

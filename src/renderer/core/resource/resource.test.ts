import { autorun } from 'mobx'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { Resource } from './index.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  setVisible(true)
  vi.useRealTimers()
})

function setVisible(isVisible: boolean): void {
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue(isVisible ? 'visible' : 'hidden')
  document.dispatchEvent(new Event('visibilitychange'))
}

/** A data source that answers on command: with the number of its answers so far, or with an error. */
function source() {
  const pending: ((answer: number | Promise<never>) => void)[] = []
  let answers = 0
  const settle = (answer: number | Promise<never>) => {
    pending.shift()!(answer)
    return vi.advanceTimersByTimeAsync(0)
  }
  return {
    fetch: vi.fn(() => new Promise<number>(resolve => pending.push(resolve))),
    answer: () => settle(++answers),
    fail: () => settle(Promise.reject(new Error('no line'))),
  }
}

test('simultaneous loads are joined, and a change during a load causes another one', async () => {
  const { fetch, answer } = source()
  const resource = new Resource(fetch)
  const both = Promise.all([resource.load(), resource.load()])
  await answer()
  await both
  expect(fetch).toHaveBeenCalledTimes(1)

  void resource.load()
  resource.invalidate()
  resource.invalidate()
  await answer()
  expect(resource).toMatchObject({ data: 2, loading: true })
  await answer()
  expect(resource).toMatchObject({ data: 3, loading: false })
  expect(fetch).toHaveBeenCalledTimes(3)
})

test('a failed load keeps the value and sets the error until a load succeeds', async () => {
  const { fetch, answer, fail } = source()
  const resource = new Resource(fetch)
  void resource.load()
  await answer()
  const { lastUpdatedAt } = resource
  void resource.load()
  await fail()
  expect(resource).toMatchObject({ data: 1, loading: false, error: 'no line', lastUpdatedAt })
  void resource.load()
  await answer()
  expect(resource).toMatchObject({ data: 2, error: undefined })
  expect(resource.lastUpdatedAt).toBeGreaterThan(lastUpdatedAt)

  const broken = new Resource(() => {
    throw new Error('at once')
  })
  await broken.load()
  await broken.load()
  expect(broken).toMatchObject({ error: 'at once', loading: false })
})

test('with "demand" it loads when it is first observed without a value', async () => {
  const { fetch, answer } = source()
  const resource = new Resource(fetch, [{ kind: 'demand' }])
  const given = new Resource(fetch, [{ kind: 'demand' }], { init: 7 })
  const seen: unknown[] = []
  const stop = autorun(() => seen.push([resource.data, given.data]))
  await vi.advanceTimersByTimeAsync(0)
  expect(fetch).toHaveBeenCalledTimes(1)
  await answer()
  stop()
  autorun(() => resource.data)()
  await vi.advanceTimersByTimeAsync(0)
  expect(fetch).toHaveBeenCalledTimes(1)
  expect(seen).toEqual([
    [null, 7],
    [1, 7],
  ])
})

test('a demand-gated poll runs only while the value is observed and the window is visible', async () => {
  const fetch = vi.fn(() => Promise.resolve(1))
  const resource = new Resource(fetch, [{ kind: 'poll', intervalMs: 1000, demandGated: true, pauseWhenHidden: true }])
  resource.start()
  await vi.advanceTimersByTimeAsync(5000)
  expect(fetch).toHaveBeenCalledTimes(0)
  const stop = autorun(() => resource.data)
  await vi.advanceTimersByTimeAsync(2000)
  expect(fetch).toHaveBeenCalledTimes(3)
  setVisible(false)
  await vi.advanceTimersByTimeAsync(5000)
  setVisible(true)
  await vi.advanceTimersByTimeAsync(999)
  expect(fetch).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(1)
  expect(fetch).toHaveBeenCalledTimes(4)
  stop()
  await vi.advanceTimersByTimeAsync(5000)
  expect(fetch).toHaveBeenCalledTimes(4)

  autorun(() => resource.data)
  await vi.advanceTimersByTimeAsync(0)
  expect(fetch).toHaveBeenCalledTimes(5)
  // The value is still observed, as by a component that is about to be unmounted.
  resource.dispose()
  autorun(() => resource.data)
  await vi.advanceTimersByTimeAsync(5000)
  expect(fetch).toHaveBeenCalledTimes(5)
})

test('until disposal, a burst of events causes one load, or each event changes the value', async () => {
  const fetch = vi.fn(() => Promise.resolve({ a: 0 }))
  const listeners = new Set<(event?: unknown) => void>()
  const subscribe = (listener: (event?: unknown) => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  const resource = new Resource<{ a: number }>(fetch, [
    { kind: 'event', subscribe, onEvent: 'reload', debounceMs: 200 },
    { kind: 'event', subscribe, onEvent: (a: number, { mutate }) => mutate(data => void (data.a = a)) },
  ])
  const send = (event: number) => listeners.forEach(listener => listener(event))
  resource.start()
  await vi.advanceTimersByTimeAsync(0)
  const seen: unknown[] = []
  autorun(() => seen.push(resource.data?.a))
  for (const event of [1, 2, 3]) {
    send(event)
    await vi.advanceTimersByTimeAsync(199)
  }
  expect(seen).toEqual([0, 1, 2, 3])
  expect(fetch).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(1)
  expect(fetch).toHaveBeenCalledTimes(2)

  // A program that never stops writing must not keep the value from loading.
  for (let waited = 0; waited < 3000; waited += 150) {
    send(4)
    await vi.advanceTimersByTimeAsync(150)
  }
  expect(fetch).toHaveBeenCalledTimes(4)

  send(5)
  resource.dispose()
  await vi.advanceTimersByTimeAsync(1000)
  expect(listeners.size).toBe(0)
  expect(fetch).toHaveBeenCalledTimes(4)
})

test('events that arrive while nobody observes the value cause a load when somebody does', async () => {
  const fetch = vi.fn(() => Promise.resolve(1))
  let send = () => {}
  const subscribe = (listener: () => void) => {
    send = listener
    return () => {}
  }
  const resource = new Resource(fetch, [
    { kind: 'demand' },
    { kind: 'event', subscribe, onEvent: 'reload', debounceMs: 100, demandGated: true },
  ])
  const read = async (count: number) => {
    await vi.advanceTimersByTimeAsync(1000)
    expect(fetch).toHaveBeenCalledTimes(count)
  }
  resource.start()
  send()
  await read(0)
  const stop = autorun(() => resource.data)
  await read(1)
  send()
  send()
  await read(2)
  stop()
  await resource.ensure()
  autorun(() => resource.data)()
  await read(2)
  send()
  await read(2)
  await resource.ensure()
  await read(3)
  send()
  autorun(() => resource.data)()
  await read(4)
  resource.dispose()
})

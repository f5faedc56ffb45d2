import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { LatestRequests } from './latest-requests.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a request that was lost is sent again, unless there is a newer one for the same key', async () => {
  const requests = new LatestRequests()
  const arrived: string[] = []
  let isConnected = false
  const send = (key: string, value: string) =>
    requests.send(key, async () => {
      if (!isConnected) throw new Error('The connection to the main process was lost')
      arrived.push(value)
    })
  send('a', 'a1')
  send('b', 'b1')
  send('a', 'a2')
  await vi.advanceTimersByTimeAsync(2500)
  isConnected = true
  await vi.advanceTimersByTimeAsync(5000)
  expect(arrived.toSorted()).toEqual(['a2', 'b1'])
})

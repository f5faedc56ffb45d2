import { QueryObserver } from '@tanstack/react-query'
import { expect, test, vi } from 'vitest'

import { queryClient } from './query-client.ts'

test('stale data is read again when the person comes back from another window', async () => {
  const read = vi.fn<() => Promise<number>>().mockResolvedValue(1)
  queryClient.mount()
  const stop = new QueryObserver(queryClient, { queryKey: ['status'], queryFn: read }).subscribe(() => {})
  await vi.waitFor(() => expect(queryClient.getQueryData(['status'])).toBe(1))
  dispatchEvent(new Event('focus'))
  await vi.waitFor(() => expect(read).toHaveBeenCalledTimes(2))
  stop()
  queryClient.unmount()
  queryClient.clear()
})

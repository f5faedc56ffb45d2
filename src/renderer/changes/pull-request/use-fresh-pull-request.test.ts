import { act, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { gitRefChangedChannel } from '#shared/events.ts'
import { remoteRef } from '#shared/git.ts'
import type { PullRequest, PullRequestCheck } from '#shared/pull-requests.ts'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import type { PrStore } from '../../stores/pull-requests/index.ts'
import { useFreshPullRequest } from './use-fresh-pull-request.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const OLD = '2026-01-01T00:00:00Z'
const running = { status: 'IN_PROGRESS', conclusion: null } as PullRequestCheck
const passed = { status: 'COMPLETED', conclusion: 'SUCCESS' } as PullRequestCheck

test('a pull request is refreshed when it is shown or returned to, and while its state is not final', () => {
  const main = connectMainProcess({})
  const refresh = vi.fn<(url: string) => void>()
  const request = (mergeStateStatus: string, ...checks: PullRequestCheck[]) =>
    ({ url: 'u', status: 'open', headRefName: 'fix', updatedAt: OLD, mergeStateStatus, checks }) as PullRequest
  const { rerender, result } = renderHook(pr => useFreshPullRequest(pr, { refresh } as unknown as PrStore), {
    initialProps: request('UNKNOWN'),
  })
  /** Returns how often it is refreshed in this time. */
  const readsIn = (seconds: number) => {
    refresh.mockClear()
    act(() => void vi.advanceTimersByTime(seconds * 1000))
    return refresh.mock.calls.length
  }
  expect(refresh).toHaveBeenCalledTimes(1)
  expect([readsIn(10), readsIn(60)]).toEqual([3, 2])
  rerender(request('CLEAN', running))
  expect([result.current, readsIn(30)]).toEqual([true, 1])

  refresh.mockClear()
  rerender(request('CLEAN', passed))
  expect(refresh).toHaveBeenCalledTimes(1)
  expect([result.current, readsIn(300)]).toEqual([false, 0])

  for (let count = 0; count < 2; count++) dispatchEvent(new Event('focus'))
  expect(refresh).toHaveBeenCalledTimes(1)

  act(() =>
    main.tell(gitRefChangedChannel.name, { projectId: 'p', kind: 'remote-refs', changedRefs: [remoteRef('o', 'fix')] }),
  )
  expect(readsIn(300)).toBe(3)
})

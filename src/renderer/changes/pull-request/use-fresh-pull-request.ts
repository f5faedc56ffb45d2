import { useEffect, useEffectEvent, useRef, useState } from 'react'

import { gitRefChangedChannel } from '#shared/events.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { whileVisible } from '../../core/resource/index.ts'
import { events } from '../../core/rpc/index.ts'
import type { PrStore } from '../../stores/pull-requests/index.ts'
import { computeCheckBucket } from './check-runs.ts'
import { useLook } from './use-look.ts'

/** GitHub only computes whether a pull request can be merged after a request, which takes some seconds. */
const DELAYS_MS = [2000, 3000, 5000]
const LATER_MS = 30_000
/** Checks start some seconds after a push. Until then, a pull request looks ready to be merged. */
const YOUNG_MS = 20_000

/**
 * Refreshes an open pull request when it is shown, when the person comes back to the window, and while its state is not
 * final. Returns whether a check is running.
 */
export function useFreshPullRequest(pr: PullRequest, store: PrStore): boolean {
  const { headRefName, status, updatedAt } = pr
  const isOpen = status === 'open'
  const hasRunning = pr.checks.some(check => computeCheckBucket(check) === 'pending')
  const isUnsettled = hasRunning || (pr.mergeStateStatus ?? 'UNKNOWN') === 'UNKNOWN'
  const [pushedAt, setPushedAt] = useState(0)
  const look = useLook(() => {
    // A closed one can be opened again.
    if (status !== 'merged') store.refresh(pr.url)
  })
  const refresh = useEffectEvent(look)

  useEffect(() => {
    if (isOpen) refresh()
  }, [isOpen])

  useEffect(
    () =>
      events.on(gitRefChangedChannel, ({ kind, changedRefs = [] }) => {
        const isPushed = changedRefs.some(ref => ref.kind === 'branch' && ref.branch.branch === headRefName)
        if (kind === 'remote-refs' && isPushed) setPushedAt(Date.now())
      }),
    [headRefName],
  )

  useEffect(() => {
    const isYoung = [pushedAt, Date.parse(updatedAt)].some(time => Math.abs(Date.now() - time) < YOUNG_MS)
    if (!isOpen || !(isUnsettled || isYoung)) return undefined
    let count = 0
    return whileVisible(() => {
      let timer: ReturnType<typeof setTimeout>
      const wait = () => {
        timer = setTimeout(() => {
          refresh()
          if (isUnsettled || count < DELAYS_MS.length) wait()
        }, DELAYS_MS[count++] ?? LATER_MS)
      }
      wait()
      return () => clearTimeout(timer)
    })
  }, [isOpen, isUnsettled, updatedAt, pushedAt])

  const wasRunning = useRef(hasRunning)
  useEffect(() => {
    // The result of the last check decides whether it can be merged.
    if (wasRunning.current && !hasRunning) refresh()
    wasRunning.current = hasRunning
  }, [hasRunning])
  return hasRunning
}

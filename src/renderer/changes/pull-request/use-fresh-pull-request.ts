import { useEffect, useEffectEvent, useRef } from 'react'

import type { PullRequest } from '#shared/pull-requests.ts'

import { whileVisible } from '../../core/resource/index.ts'
import type { PrStore } from '../../stores/pull-requests/index.ts'
import { computeCheckBucket } from './check-runs.ts'

/** The code host works out whether a request can be merged only when it is asked, which takes it some seconds. */
const DELAYS_MS = [2000, 3000, 5000]
const LATER_MS = 30_000

/** Reads an open pull request again while its host has more to say. Gives whether a check runs. */
export function useFreshPullRequest(pr: PullRequest, store: PrStore): boolean {
  const hasRunning = pr.checks.some(check => computeCheckBucket(check) === 'pending')
  const isUnsettled = pr.status === 'open' && (hasRunning || (pr.mergeStateStatus ?? 'UNKNOWN') === 'UNKNOWN')
  const refresh = useEffectEvent(() => store.refresh(pr.url))
  useEffect(() => {
    if (!isUnsettled) return undefined
    let count = 0
    return whileVisible(() => {
      let timer: ReturnType<typeof setTimeout>
      const wait = () => {
        timer = setTimeout(() => {
          refresh()
          wait()
        }, DELAYS_MS[count++] ?? LATER_MS)
      }
      wait()
      return () => clearTimeout(timer)
    })
  }, [isUnsettled])

  const wasRunning = useRef(hasRunning)
  useEffect(() => {
    // The last check decides whether it can be merged.
    if (wasRunning.current && !hasRunning) refresh()
    wasRunning.current = hasRunning
  }, [hasRunning])
  return hasRunning
}

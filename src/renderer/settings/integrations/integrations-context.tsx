import { useQueries, useQueryClient } from '@tanstack/react-query'
import { createContext, useCallback, useContext, useMemo, useRef, useState, type ReactNode } from 'react'

import type { IssueConnectionStatus, IssueProviderType } from '#shared/issues.ts'

import { rpc } from '../../core/rpc/index.ts'
import { ISSUE_PROVIDER_ORDER } from './tracker-order.ts'
import { TRACKERS, type Credentials, type TrackerType } from './trackers.tsx'

const STALE_AFTER_MS = 30_000

export interface TrackerConnection {
  /** Undefined until it has loaded. */
  status: IssueConnectionStatus | undefined
  /** Whether the status is loading for the first time. */
  isChecking: boolean
}

export interface IntegrationsContext {
  /** Each tracker has its own request, so that a slow one does not delay the others. */
  connections: Record<IssueProviderType, TrackerConnection>
  /** Whether a tracker is being connected or disconnected. */
  isBusy: (tracker: TrackerType) => boolean
  /** Rejects with the reason if the tracker can't be connected. Returns false if the person has cancelled it. */
  connect: (tracker: TrackerType, credentials: Credentials) => Promise<boolean>
  /** Ends the running attempt to connect this tracker, if there is one. */
  cancel: (tracker: TrackerType) => void
  disconnect: (tracker: TrackerType) => Promise<void>
}

const Context = createContext<IntegrationsContext | null>(null)

/** Wraps the whole window and provides the state of all issue trackers. */
export function IntegrationsProvider({ children }: { children: ReactNode }) {
  const cache = useQueryClient()
  const [busy, setBusy] = useState<readonly TrackerType[]>([])
  const attempts = useRef(new Map<TrackerType, AbortController>())
  const connections = useQueries({
    queries: ISSUE_PROVIDER_ORDER.map(provider => ({
      queryKey: ['issues:connection-status', provider],
      queryFn: () => rpc.issues.checkConnection(provider),
      staleTime: STALE_AFTER_MS,
    })),
    combine: toConnections,
  })

  const change = useCallback(
    async (tracker: TrackerType, connected: boolean, send: () => Promise<{ success: boolean; error?: string }>) => {
      // Cached issues may belong to the previous account.
      const readAgain = () =>
        void cache.invalidateQueries({
          predicate: ({ queryKey: [what, provider] }) => String(what).startsWith('issues:') && provider === tracker,
        })
      setBusy(before => [...before, tracker])
      try {
        const { success, error } = await send()
        if (!success) throw new Error(error || 'Failed to connect.')
        // Reading the status asks the tracker once more. Nobody has to wait for that, or could still cancel then.
        cache.setQueryData<IssueConnectionStatus>(
          ['issues:connection-status', tracker],
          status => status && { connected, capabilities: status.capabilities },
        )
      } finally {
        readAgain()
        setBusy(before => before.toSpliced(before.indexOf(tracker), 1))
      }
    },
    [cache],
  )

  const connect = useCallback(
    async (tracker: TrackerType, credentials: Credentials) => {
      const attempt = new AbortController()
      attempts.current.set(tracker, attempt)
      try {
        await change(tracker, true, () => TRACKERS[tracker].connect(credentials))
        return true
      } catch (error) {
        if (attempt.signal.aborted) return false
        throw error
      }
    },
    [change],
  )
  const cancel = useCallback((tracker: TrackerType) => {
    attempts.current.get(tracker)?.abort()
    rpc.issues.cancelConnecting(tracker).catch(() => {})
  }, [])

  const value = useMemo<IntegrationsContext>(
    () => ({
      connections,
      isBusy: tracker => busy.includes(tracker),
      connect,
      cancel,
      disconnect: tracker => change(tracker, false, TRACKERS[tracker].disconnect),
    }),
    [connections, busy, change, connect, cancel],
  )
  return <Context value={value}>{children}</Context>
}

function toConnections(
  checks: { data: IssueConnectionStatus | undefined; isLoading: boolean }[],
): IntegrationsContext['connections'] {
  return Object.fromEntries(
    ISSUE_PROVIDER_ORDER.map((provider, index) => [
      provider,
      { status: checks[index]?.data, isChecking: checks[index]?.isLoading ?? false },
    ]),
  ) as IntegrationsContext['connections']
}

export function useIntegrationsContext(): IntegrationsContext {
  const context = useContext(Context)
  if (!context) throw new Error('useIntegrationsContext must be used inside IntegrationsProvider')
  return context
}

import { queryOptions, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { createContext, useCallback, useContext, useMemo, useRef, useState, type ReactNode } from 'react'

import type { GitHubConnectionStatus, GitHubTokenSource, GitHubUser } from '#shared/github.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { githubSignIn } from './sign-in.ts'

/** People can also sign in and out with the `gh` program. */
const STALE_AFTER_MS = 30_000

const statusQuery = queryOptions({
  queryKey: ['github:status'],
  queryFn: () => rpc.github.getStatus(),
  staleTime: STALE_AFTER_MS,
  refetchOnWindowFocus: true,
})

export interface GithubContext {
  authenticated: boolean
  user: GitHubUser | null
  tokenSource: GitHubTokenSource | null
  /** Whether the status has loaded. */
  isInitialized: boolean
  /** True if GitHub is known not to be connected. */
  needsGhAuth: boolean
  /** True from the person's request to connect until the dialog opens. */
  githubLoading: boolean
  handleGithubConnect: () => void
  cancelGithubConnect: () => void
  /** Starts the sign-in. The dialog shows its progress. */
  login: () => void
  logout: () => void
  /** Requests the status again, even if the cached one is recent. */
  checkStatus: () => Promise<GitHubConnectionStatus>
}

const Context = createContext<GithubContext | null>(null)

/** Wraps the whole window and provides the state of the GitHub connection. */
export function GithubContextProvider({ children }: { children: ReactNode }) {
  const cache = useQueryClient()
  const { data: status } = useQuery(statusQuery)
  const [githubLoading, setLoading] = useState(false)
  const attempt = useRef(0)

  const checkStatus = useCallback(() => cache.fetchQuery({ ...statusQuery, staleTime: 0 }), [cache])
  const readTrackerAgain = useCallback(
    () => cache.invalidateQueries({ queryKey: ['issues:connection-status', 'github'] }),
    [cache],
  )

  const cancelGithubConnect = useCallback(() => {
    attempt.current++
    setLoading(false)
    if (!githubSignIn.leave()) return
    const description = 'Device flow was canceled'
    toast({ title: 'GitHub connection unsuccessful', description, variant: 'destructive' })
  }, [])

  const login = useCallback(async () => {
    if (!(await githubSignIn.start(checkStatus))) return
    void readTrackerAgain()
    const user = cache.getQueryData(statusQuery.queryKey)?.user
    toast({ title: 'Connected to GitHub', description: user ? `Signed in as ${user.login}` : undefined })
  }, [cache, checkStatus, readTrackerAgain])

  const connect = useCallback(async () => {
    const own = ++attempt.current
    setLoading(true)
    try {
      // The person may have signed in elsewhere in the meantime.
      const { authenticated } = await checkStatus()
      if (own !== attempt.current || authenticated) return
      void login()
      showModal('githubDeviceFlowModal', {})
    } catch (error) {
      toastFailure('Connection Failed', error)
    } finally {
      if (own === attempt.current) setLoading(false)
    }
  }, [checkStatus, login])

  const { mutate: logout } = useMutation({
    mutationFn: async () => {
      const result = await rpc.github.logout()
      if (!result.success) throw new Error(result.error)
    },
    onError: error => toastFailure('Failed to disconnect GitHub', error),
    onSettled: () => {
      void cache.invalidateQueries(statusQuery)
      void readTrackerAgain()
    },
  })

  const value = useMemo<GithubContext>(
    () => ({
      authenticated: status?.authenticated ?? false,
      user: status?.user ?? null,
      tokenSource: status?.tokenSource ?? null,
      isInitialized: Boolean(status),
      needsGhAuth: status?.authenticated === false,
      githubLoading,
      handleGithubConnect: () => void connect(),
      cancelGithubConnect,
      login: () => void login(),
      logout: () => logout(),
      checkStatus,
    }),
    [status, githubLoading, connect, cancelGithubConnect, login, logout, checkStatus],
  )
  return <Context value={value}>{children}</Context>
}

export function useGithubContext(): GithubContext {
  const context = useContext(Context)
  if (!context) throw new Error('useGithubContext must be used inside GithubContextProvider')
  return context
}

import { useQuery } from '@tanstack/react-query'

import { rpc } from '../../core/rpc/index.ts'
import { useDelayedBoolean } from '../../core/ui/index.ts'
import { account } from './account.ts'

/** Whoever has closed the browser's page must be able to open it again. */
const ASK_AGAIN_AFTER_MS = 10_000

/** Whether the buttons that sign in have to wait. Use it in an observer. */
export function useIsSigningIn(): boolean {
  const isSigningIn = account.signIn.attempt?.phase === 'signing-in'
  const isLong = useDelayedBoolean(isSigningIn, ASK_AGAIN_AFTER_MS)
  return isSigningIn && !isLong
}

/** Whether the program keeps the accounts itself. Undefined until it is known. */
export function useIsKeptHere(): boolean | undefined {
  const { data } = useQuery({
    queryKey: ['account:is-kept-here'],
    queryFn: () => rpc.account.isKeptHere(),
    staleTime: Infinity,
  })
  return data
}

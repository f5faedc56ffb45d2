import { queryOptions, useQuery } from '@tanstack/react-query'
import { createContext, useContext, type ReactNode } from 'react'

import { rpc } from '../rpc/index.ts'

/** The main process gets the flags some time after a sign-in, and tells nobody. */
const ASK_AGAIN_MS = 2000

const flagsQuery = queryOptions({
  queryKey: ['feature-flags'],
  queryFn: async () => {
    const flags = await rpc.telemetry.getFeatureFlags()
    const areThere = Object.keys(flags).length > 0
    // A build without a key for the service that has the flags never gets any.
    return { flags, isFinal: areThere || !(await rpc.telemetry.getStatus()).status.hasKeyAndHost }
  },
  staleTime: Infinity,
  refetchInterval: ({ state }) => (state.data?.isFinal ? false : ASK_AGAIN_MS),
})

export const FeatureFlagContext = createContext<Readonly<Record<string, boolean>>>({})

/** Lies around the window. */
export function FeatureFlagProvider({ children }: { children: ReactNode }) {
  const { data } = useQuery(flagsQuery)
  return <FeatureFlagContext value={data?.flags ?? {}}>{children}</FeatureFlagContext>
}

export function useFeatureFlags(): Readonly<Record<string, boolean>> {
  return useContext(FeatureFlagContext)
}

/** False for a flag that nobody has heard of, also while they are read. */
export function useFeatureFlag(flag: string): boolean {
  return useFeatureFlags()[flag] ?? false
}

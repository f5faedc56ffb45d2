import { queryOptions, useQuery } from '@tanstack/react-query'
import { createContext, useContext, type ReactNode } from 'react'

import { rpc } from '../rpc/index.ts'

/** The main process loads the flags some time after the sign-in, and sends no event for it. */
const ASK_AGAIN_MS = 2000

const flagsQuery = queryOptions({
  queryKey: ['feature-flags'],
  queryFn: async () => {
    const flags = await rpc.telemetry.getFeatureFlags()
    const areThere = Object.keys(flags).length > 0
    // A build without a key for the feature-flag service never gets any.
    return { flags, isFinal: areThere || !(await rpc.telemetry.getStatus()).status.hasKeyAndHost }
  },
  staleTime: Infinity,
  refetchInterval: ({ state }) => (state.data?.isFinal ? false : ASK_AGAIN_MS),
})

const FeatureFlagContext = createContext<Readonly<Record<string, boolean>>>({})

/** Wraps the whole window. */
export function FeatureFlagProvider({ children }: { children: ReactNode }) {
  const { data } = useQuery(flagsQuery)
  return <FeatureFlagContext value={data?.flags ?? {}}>{children}</FeatureFlagContext>
}

/** Returns false for an unknown flag, and for all flags while they are loading. */
export function useFeatureFlag(flag: string): boolean {
  return useContext(FeatureFlagContext)[flag] ?? false
}

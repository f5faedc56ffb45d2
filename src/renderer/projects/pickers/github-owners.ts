import { queryOptions, useQuery } from '@tanstack/react-query'

import { rpc } from '../../core/rpc/index.ts'
import { githubConnection as github } from '../../settings/github-connection/index.ts'

export interface GithubOwners {
  owners: readonly string[]
  /** Why they could not be loaded. */
  error: Error | null
  isLoading: boolean
}

/** The person's login and organisations on GitHub. Shared by all forms that create a repository. */
const ownersQuery = queryOptions({
  queryKey: ['owners'],
  queryFn: async () => {
    const answer = await rpc.github.getOwners()
    if (!answer.success) throw new Error(answer.error)
    return answer.owners.map(({ login }) => login)
  },
})
const NONE: string[] = []

/** Use it in an observer. */
export function useGithubOwners(): GithubOwners {
  const { data, error } = useQuery({ ...ownersQuery, enabled: github.authenticated })
  return { owners: data ?? NONE, error, isLoading: !data && !error && !github.needsGhAuth }
}

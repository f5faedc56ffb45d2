import { queryOptions, useQuery } from '@tanstack/react-query'

import { rpc } from '../../core/rpc/index.ts'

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

export function useGithubOwners(isConnected = true): { owners: string[]; error: Error | null } {
  const { data = NONE, error } = useQuery({ ...ownersQuery, enabled: isConnected })
  return { owners: data, error }
}

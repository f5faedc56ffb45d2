import { useQuery } from '@tanstack/react-query'

import { commitRef, gitRefToString, type GitRef } from '#shared/git.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import type { WorkingCopy } from '../../stores/models/index.ts'

/**
 * Returns the merge base of a pull request's head and its base, so that later commits on the base are not shown as
 * changes. Returns the base itself if they have no common commit, and undefined while loading.
 */
export function useMergeBase(
  { projectId, workspaceId }: WorkingCopy,
  base: GitRef,
  head: GitRef,
  isWanted = true,
): GitRef | undefined {
  const refs = [gitRefToString(base), gitRefToString(head)] as const
  const { data: parting, isPending } = useQuery({
    // Events about branches invalidate queries with "pr-commits" in their key.
    queryKey: [workspaceId, 'pr-commits', 'merge-base', ...refs],
    queryFn: async () => {
      // Failed queries are retried when a host is connected again.
      return dataOf(await rpc.git.getMergeBase(projectId, workspaceId, ...refs)).commit
    },
    enabled: isWanted,
  })
  if (isPending) return undefined
  return parting ? commitRef(parting) : base
}

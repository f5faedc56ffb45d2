import { useQuery } from '@tanstack/react-query'

import { commitRef, gitRefToString, type GitRef } from '#shared/git.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { WorkingCopy } from '../models/index.ts'

/**
 * Where a pull request's head has left its base: what came into the base since is no part of the request. It is the base
 * itself where they have no commit in common, and undefined until that is known.
 */
export function useMergeBase(
  { projectId, workspaceId }: WorkingCopy,
  base: GitRef,
  head: GitRef,
  isWanted = true,
): GitRef | undefined {
  const refs = [gitRefToString(base), gitRefToString(head)] as const
  const { data: parting, isPending } = useQuery({
    // News of the branches has it asked again.
    queryKey: [workspaceId, 'pr-commits', 'merge-base', ...refs],
    queryFn: async () => {
      const result = await rpc.git.getMergeBase(projectId, workspaceId, ...refs)
      // Asked again when the host is back, if that is why.
      if (!result.success) throw new Error(result.error.type)
      return result.data.commit
    },
    enabled: isWanted,
  })
  if (isPending) return undefined
  return parting ? commitRef(parting) : base
}

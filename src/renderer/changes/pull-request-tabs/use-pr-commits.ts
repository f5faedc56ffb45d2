import { useInfiniteQuery } from '@tanstack/react-query'

import { commitRef } from '#shared/git.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { dataOf, rpc } from '../../core/rpc/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

const PAGE_SIZE = 50
const STALE_AFTER_MS = 300_000

/** `wireQueryInvalidation` matches the second part of this key to reload these lists when remote branches change. */
const prCommitsQueryKey = (workspaceId: string, pr: PullRequest) => [workspaceId, 'pr-commits', pr.headRefOid]

/** Loads the commits of a pull request from the workspace's repository, newest first. */
export function usePrCommits({ projectId, workspaceId, workspace }: ProvisionedTask, pr: PullRequest) {
  const read = async (skip: number) => {
    const [base, head] = [commitRef(pr.baseRefOid), commitRef(pr.headRefOid)]
    return rpc.git.getLog(projectId, workspaceId, PAGE_SIZE, skip, undefined, undefined, base, head)
  }
  return useInfiniteQuery({
    queryKey: prCommitsQueryKey(workspaceId, pr),
    queryFn: async ({ pageParam: skip }) => {
      let answer = await read(skip)
      if (!answer.success) {
        // The commits may not have been fetched yet.
        await workspace.pr.fetchHead(pr)
        answer = await read(skip)
      }
      return { commits: dataOf(answer).commits, skip }
    },
    initialPageParam: 0,
    getNextPageParam: ({ commits, skip }) => (commits.length === PAGE_SIZE ? skip + PAGE_SIZE : undefined),
    staleTime: STALE_AFTER_MS,
  })
}

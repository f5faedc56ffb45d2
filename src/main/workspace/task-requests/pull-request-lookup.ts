import type { PullRequest } from '#shared/pull-requests.ts'
import type { CreateTaskParams } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'

type Lookup = (projectId: string, branch: string) => Promise<PullRequest[]>

let lookup: Lookup = async () => []

/** Called once by the integration that knows the pull requests. */
export function setPullRequestLookup(findPullRequests: Lookup): void {
  lookup = findPullRequests
}

/** The pull requests that a new task reviews, so that its first view can show them. */
export async function findReviewed({ projectId, strategy }: CreateTaskParams): Promise<PullRequest[]> {
  if (strategy.kind !== 'from-pull-request') return []
  try {
    return await lookup(projectId, strategy.headBranch)
  } catch (error) {
    log.warn('Failed to find the pull request of a new task', { projectId, error: String(error) })
    return []
  }
}

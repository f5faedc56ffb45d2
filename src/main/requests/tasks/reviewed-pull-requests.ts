import type { PullRequest } from '#shared/pull-requests.ts'
import type { CreateTaskParams } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import { prQueryService } from '../../integrations/pull-requests/index.ts'

/** The pull request that a new task reviews, so that its first view can show them. */
export async function findReviewed({ projectId, strategy }: CreateTaskParams): Promise<PullRequest[]> {
  if (strategy.kind !== 'from-pull-request') return []
  try {
    const request = await prQueryService.getPullRequest(projectId, strategy.prNumber)
    return request ? [request] : []
  } catch (error) {
    log.warn('Failed to find the pull request of a new task', { projectId, error: String(error) })
    return []
  }
}

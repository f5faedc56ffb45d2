import { parseGitHubRepository } from '#shared/github-repository.ts'

import { log } from '../../core/log/index.ts'
import { getGitHubClient, githubMessage } from '../github/index.ts'
import { readPullRequestNode } from './repository-sync.ts'

/** How GitHub calls those who belong to a repository. Others can have contributed to it. */
const COLLEAGUES = ['OWNER', 'MEMBER', 'COLLABORATOR']
/** A new task waits for this. */
const PATIENCE_MS = 15_000

/**
 * Whether the author of the pull request at this address belongs to the repository, and the fork to the author: a
 * colleague can also open a request from the fork of a stranger. Asked anew each time, since people leave. Undefined if
 * GitHub does not say.
 */
export async function isColleaguesRequest(request: string, fork: string): Promise<boolean | undefined> {
  const repository = parseGitHubRepository(request)
  const [, number] = /\/pull\/(\d+)$/.exec(request) ?? []
  if (!repository || number === undefined) return undefined
  try {
    const place = { client: await getGitHubClient(), repository }
    const node = await readPullRequestNode(place, Number(number), AbortSignal.timeout(PATIENCE_MS))
    if (!node?.authorAssociation) return undefined
    const { author, authorAssociation, headRepository } = node
    const isAuthors =
      author !== null &&
      author.login === headRepository?.owner?.login &&
      parseGitHubRepository(headRepository.url)?.repositoryUrl === parseGitHubRepository(fork)?.repositoryUrl
    return isAuthors && COLLEAGUES.includes(authorAssociation)
  } catch (error) {
    log.warn('GitHub does not say who has opened a pull request', { request, error: githubMessage(error) })
    return undefined
  }
}

import type { Octokit } from '@octokit/rest'

import { PRODUCT_NAME } from '#shared/product.ts'

import { httpRequest, serviceAddress } from '../../core/http/index.ts'
import { log } from '../../core/log/index.ts'

export type GitHubClient = Octokit

/**
 * A client for GitHub's REST and GraphQL services. It never retries, since only the caller knows what may be sent
 * twice.
 */
export async function createGitHubClient(token: string): Promise<GitHubClient> {
  // Octokit is large, and many people never need it.
  const { Octokit } = await import('@octokit/rest')
  // Errors are thrown to the caller, so they are not logged here. Octokit's debug messages contain the token.
  const quiet = { debug: () => {}, info: () => {}, warn: log.debug, error: log.debug }
  return new Octokit({
    auth: token,
    baseUrl: serviceAddress('TOLVAN_GITHUB_API_URL', 'https://api.github.com'),
    userAgent: PRODUCT_NAME,
    request: { fetch: httpRequest, log: quiet },
    log: quiet,
  })
}

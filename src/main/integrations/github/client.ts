import type { Octokit } from '@octokit/rest'

import { PRODUCT_NAME } from '#shared/product.ts'

import { httpRequest, serviceAddress } from '../../core/http/index.ts'
import { log } from '../../core/log/index.ts'

export type GitHubClient = Octokit

/** Speaks to GitHub's REST and GraphQL services. It repeats nothing by itself: only callers know what may be repeated. */
export async function createGitHubClient(token: string): Promise<GitHubClient> {
  // It is large, and many people never need it.
  const { Octokit } = await import('@octokit/rest')
  // Failures reach the caller, who knows whether they matter. What Octokit tells while it debugs holds the token.
  const quiet = { debug: () => {}, info: () => {}, warn: log.debug, error: log.debug }
  return new Octokit({
    auth: token,
    baseUrl: serviceAddress('TOLVAN_GITHUB_API_URL', 'https://api.github.com'),
    userAgent: PRODUCT_NAME,
    request: { fetch: httpRequest, log: quiet },
    log: quiet,
  })
}

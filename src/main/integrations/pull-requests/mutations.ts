import { parseGitHubRepository, type RepositoryRef } from '#shared/github-repository.ts'
import type {
  CreatePullRequestParams,
  InvalidRepository,
  MergePullRequestOptions,
  PullRequestFile,
} from '#shared/pull-requests.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { getGitHubClient, type GitHubClient } from '../github/index.ts'
import { MARK_READY_MUTATION } from './queries.ts'

// These requests change things on GitHub and are never retried: after a lost answer nobody knows whether it has merged.

export function createPullRequest({ repositoryUrl, head, base, title, body, draft }: CreatePullRequestParams) {
  return onRepository(repositoryUrl, async ({ rest }, { owner, repo }) => {
    const { data } = await rest.pulls.create({ owner, repo, head, base, title, body, draft })
    return { url: data.html_url, number: data.number }
  })
}

export function mergePullRequest(
  repositoryUrl: string,
  number: number,
  { strategy, commitHeadOid }: MergePullRequestOptions,
) {
  return onRepository(repositoryUrl, async ({ rest }, { owner, repo }) => {
    const merge = { merge_method: strategy, sha: commitHeadOid }
    const { data } = await rest.pulls.merge({ owner, repo, pull_number: number, ...merge })
    return { sha: data.sha ?? null, merged: data.merged }
  })
}

export function markReadyForReview(repositoryUrl: string, number: number) {
  return onRepository(repositoryUrl, async ({ rest, graphql }, { owner, repo }) => {
    const { data } = await rest.pulls.get({ owner, repo, pull_number: number })
    await graphql(MARK_READY_MUTATION, { id: data.node_id })
    return undefined
  })
}

export function getPullRequestFiles(repositoryUrl: string, number: number) {
  return onRepository(repositoryUrl, async ({ rest, paginate }, { owner, repo }) => {
    const found = await paginate(rest.pulls.listFiles, { owner, repo, pull_number: number, per_page: 100 })
    const files = found.map(({ filename, status, additions, deletions, patch }): PullRequestFile => {
      return { filename, status, additions, deletions, patch }
    })
    return { files }
  })
}

async function onRepository<T>(
  repositoryUrl: string,
  work: (client: GitHubClient, repository: RepositoryRef) => Promise<T>,
): Promise<Result<T, InvalidRepository>> {
  const repository = parseGitHubRepository(repositoryUrl)
  if (!repository) {
    const message = `This is not the address of a GitHub repository: "${repositoryUrl}"`
    return err({ type: 'invalid_repository', input: repositoryUrl, message })
  }
  return ok(await work(await getGitHubClient(), repository))
}

import { parseGitHubRepository, type RepositoryRef } from '#shared/github-repository.ts'
import type {
  CreatePullRequestParams,
  InvalidRepository,
  MergePullRequestOptions,
  PullRequestFile,
} from '#shared/pull-requests.ts'
import { err, ok, type Result } from '#shared/result.ts'

import { makeChange } from '../../core/http/index.ts'
import { getGitHubClient, type GitHubClient } from '../github/index.ts'
import { MARK_READY_MUTATION } from './queries.ts'

export function createPullRequest({ repositoryUrl, head, base, title, body, draft }: CreatePullRequestParams) {
  return onRepository(repositoryUrl, async ({ rest }, { owner, repo }) => {
    const toAnswer = (request: { html_url: string; number: number }) => ({
      url: request.html_url,
      number: request.number,
    })
    return makeChange(
      'GitHub',
      async () => toAnswer((await rest.pulls.create({ owner, repo, head, base, title, body, draft })).data),
      async () => {
        const { data: newest } = await rest.pulls.list({ owner, repo })
        const made = newest.find(
          request => request.head.ref === head && request.base.ref === base && request.title === title,
        )
        return made && toAnswer(made)
      },
    )
  })
}

export function mergePullRequest(
  repositoryUrl: string,
  number: number,
  { strategy, commitHeadOid }: MergePullRequestOptions,
) {
  return onRepository(repositoryUrl, async ({ rest }, { owner, repo }) => {
    const request = { owner, repo, pull_number: number }
    return makeChange(
      'GitHub',
      async () => {
        const { data } = await rest.pulls.merge({ ...request, merge_method: strategy, sha: commitHeadOid })
        return { sha: data.sha ?? null, merged: data.merged }
      },
      async () => {
        const { data } = await rest.pulls.get(request)
        return data.merged ? { sha: data.merge_commit_sha, merged: true } : undefined
      },
    )
  })
}

export function markReadyForReview(repositoryUrl: string, number: number) {
  return onRepository(repositoryUrl, async ({ rest, graphql }, { owner, repo }) => {
    const read = async () => (await rest.pulls.get({ owner, repo, pull_number: number })).data
    const { node_id: id, draft: wasDraft } = await read()
    // The person may have pressed again before the window knew.
    if (!wasDraft) return undefined
    await makeChange(
      'GitHub',
      () => graphql<object>(MARK_READY_MUTATION, { id }),
      async () => {
        const { draft } = await read()
        return draft ? undefined : {}
      },
    )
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

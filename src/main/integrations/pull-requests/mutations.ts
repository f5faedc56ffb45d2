/*
 * Changes pull requests on GitHub and lists their files. onRepository turns the address into owner
 * and name, hands the client to the work, and returns an error value only for an address it cannot
 * parse; whatever the work throws passes through as a rejection. The three changes go through
 * makeChange with two callbacks: the first makes the change, and the second looks on GitHub for
 * its effect and gives undefined if there is none. Both must therefore give results of a kind that
 * callers can use alike.
 */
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
import { MARK_READY_MUTATION, type MarkReadyAnswer, type PullRequestNode } from './queries.ts'

type RestPulls = GitHubClient['rest']['pulls']
type CreatedRequest = Awaited<ReturnType<RestPulls['create']>>['data']
type ListedRequest = Awaited<ReturnType<RestPulls['list']>>['data'][number]

export function createPullRequest({ repositoryUrl, head, base, title, body, draft }: CreatePullRequestParams) {
  return onRepository(repositoryUrl, async ({ rest }, { owner, repo }) =>
    makeChange(
      'GitHub',
      async () => toNode((await rest.pulls.create({ owner, repo, head, base, title, body, draft })).data),
      async () => {
        // By default GitHub lists open requests, newest first, so one that was just made is on
        // this first page.
        const { data: newest } = await rest.pulls.list({ owner, repo })
        const made = newest.find(
          request => request.head.ref === head && request.base.ref === base && request.title === title,
        )
        // Stays undefined when nothing matches, which is how the lookup says that the request was
        // not created.
        return made && toNode(made)
      },
    ),
  )
}

/** A new pull request, as a query would return it. GitHub does not know yet whether it can be merged. */
function toNode(request: CreatedRequest | ListedRequest): PullRequestNode {
  const { number, title, html_url: url, draft = false, created_at, updated_at, head, base, body, user } = request
  // Only the answer to a creation has these counts. Entries of a list lack them, so a request
  // found by the lookup shows zeros.
  const counts = 'changed_files' in request ? request : { additions: 0, deletions: 0, changed_files: 0 }
  return {
    number,
    title,
    url,
    state: 'OPEN',
    isDraft: draft,
    createdAt: created_at,
    updatedAt: updated_at,
    headRefName: head.ref,
    headRefOid: head.sha,
    baseRefName: base.ref,
    baseRefOid: base.sha,
    commitCount: null,
    body,
    additions: counts.additions,
    deletions: counts.deletions,
    changedFiles: counts.changed_files,
    mergeable: 'UNKNOWN',
    mergeStateStatus: 'UNKNOWN',
    author: user && { login: user.login, avatarUrl: user.avatar_url, url: user.html_url, databaseId: Number(user.id) },
    headRepository: null,
    isCrossRepository: false,
    baseRepository: null,
    labels: null,
    assignees: { nodes: null },
    reviewDecision: null,
  }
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
        // GitHub refuses the merge if the head is no longer this commit, so commits pushed in the
        // meantime are not merged unseen.
        const { data } = await rest.pulls.merge({ ...request, merge_method: strategy, sha: commitHeadOid })
        return { sha: data.sha ?? null, merged: data.merged }
      },
      async () => {
        const { data } = await rest.pulls.get(request)
        // An open request can have a merge_commit_sha too, from GitHub's trial merge, so it counts
        // only once merged is true.
        return data.merged ? { sha: data.merge_commit_sha, merged: true } : undefined
      },
    )
  })
}

/** Returns when it was last changed, which is at least the time at which it became ready. */
export function markReadyForReview(repositoryUrl: string, number: number) {
  return onRepository(repositoryUrl, async ({ rest, graphql }, { owner, repo }) => {
    // Read through REST by number, but node_id is the id that the GraphQL mutation needs.
    const read = async () => {
      const { data } = await rest.pulls.get({ owner, repo, pull_number: number })
      return { id: data.node_id, isDraft: data.draft, updatedAt: data.updated_at }
    }
    const before = await read()
    // The person may have pressed again before the window knew.
    if (!before.isDraft) return before
    return makeChange(
      'GitHub',
      async () => {
        const answer = await graphql<MarkReadyAnswer>(MARK_READY_MUTATION, { id: before.id })
        return answer.markPullRequestReadyForReview?.pullRequest ?? before
      },
      async () => {
        const found = await read()
        // Still a draft means that the mutation had no effect.
        return found.isDraft ? undefined : found
      },
    )
  })
}

export function getPullRequestFiles(repositoryUrl: string, number: number) {
  return onRepository(repositoryUrl, async ({ rest, paginate }, { owner, repo }) => {
    // Follows the pages until the last one; 100 is the largest page that GitHub allows.
    const found = await paginate(rest.pulls.listFiles, { owner, repo, pull_number: number, per_page: 100 })
    // Copies just these fields. GitHub sends no patch for some files, such as binary ones.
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
  // Parsed before the client is fetched, so a wrong address causes no request.
  const repository = parseGitHubRepository(repositoryUrl)
  if (!repository) {
    const message = `This is not the address of a GitHub repository: "${repositoryUrl}"`
    return err({ type: 'invalid_repository', input: repositoryUrl, message })
  }
  return ok(await work(await getGitHubClient(), repository))
}

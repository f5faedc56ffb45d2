import type { GitHubClient } from '../github/index.ts'
import { githubRateLimiter, withRetry } from './pacing.ts'

/** Sends a query to GitHub's GraphQL service, and retries it. Only for queries that change nothing. */
export function ask<Answer>(
  client: GitHubClient,
  query: string,
  variables: Record<string, string | number | null>,
  signal?: AbortSignal,
): Promise<Answer> {
  const send = async () => {
    await githubRateLimiter.acquire()
    return client.graphql<Answer>(query, { ...variables, request: { signal } })
  }
  return withRetry(send, { signal })
}

export interface ActorNode {
  login: string
  avatarUrl: string
  url: string
  // Only accounts of people have an id.
  databaseId?: number | null
  createdAt?: string
  updatedAt?: string
}

export interface PullRequestNode {
  number: number
  title: string
  url: string
  state: 'OPEN' | 'CLOSED' | 'MERGED'
  isDraft: boolean
  createdAt: string
  updatedAt: string
  headRefName: string
  headRefOid: string
  baseRefName: string
  baseRefOid: string
  commitCount: { totalCount: number } | null
  body: string | null
  additions: number
  deletions: number
  changedFiles: number
  mergeable: string
  mergeStateStatus: string | null
  author: ActorNode | null
  headRepository: { url: string } | null
  baseRepository: { url: string } | null
  labels: { nodes: { name: string; color: string | null }[] } | null
  assignees: { nodes: ActorNode[] }
  reviewDecision: string | null
}

interface Page<Node> {
  nodes: Node[]
  pageInfo: { hasNextPage: boolean; endCursor: string | null }
}

export interface PullRequestsAnswer {
  repository: { pullRequests: Page<PullRequestNode> & { totalCount?: number } } | null
}

export interface PullRequestAnswer {
  repository: { pullRequest: PullRequestNode | null } | null
}

/** A check run, or a commit status. */
export type CheckNode =
  | {
      name: string
      status: string
      conclusion: string | null
      detailsUrl: string | null
      startedAt: string | null
      completedAt: string | null
      checkSuite: {
        app: { name: string; logoUrl: string } | null
        workflowRun: { workflow: { name: string } } | null
      } | null
    }
  | { context: string; state: string; targetUrl: string | null; createdAt: string }

export interface ChecksAnswer {
  repository: {
    pullRequest: {
      commits: { nodes: { commit: { statusCheckRollup: { contexts: Page<CheckNode> } | null } }[] }
    } | null
  } | null
}

const ACTOR = 'login avatarUrl url ... on User { databaseId createdAt updatedAt }'

const PR_SUMMARY_FRAGMENT = `
  fragment PrSummaryFields on PullRequest {
    number title url state isDraft createdAt updatedAt
    headRefName headRefOid baseRefName baseRefOid
    commitCount: commits { totalCount }
    body additions deletions changedFiles mergeable mergeStateStatus
    author { ${ACTOR} }
    headRepository { nameWithOwner url owner { login } }
    baseRepository { url }
    labels(first: 10) { nodes { name color } }
    assignees(first: 10) { nodes { ${ACTOR} } }
    reviewDecision
  }`

export const SYNC_PRS_QUERY = `
  query syncPullRequests($owner: String!, $repo: String!, $cursor: String) {
    repository(owner: $owner, name: $repo) {
      pullRequests(first: 25, after: $cursor, orderBy: { field: UPDATED_AT, direction: DESC }) {
        totalCount
        pageInfo { hasNextPage endCursor }
        nodes { ...PrSummaryFields }
      }
    }
  }
  ${PR_SUMMARY_FRAGMENT}`

export const INCREMENTAL_SYNC_PRS_QUERY = `
  query incrementalSyncPullRequests($owner: String!, $repo: String!, $cursor: String) {
    repository(owner: $owner, name: $repo) {
      pullRequests(first: 50, after: $cursor, orderBy: { field: UPDATED_AT, direction: DESC }) {
        pageInfo { hasNextPage endCursor }
        nodes { ...PrSummaryFields }
      }
    }
  }
  ${PR_SUMMARY_FRAGMENT}`

export const GET_PR_BY_NUMBER_QUERY = `
  query getPullRequestByNumber($owner: String!, $repo: String!, $number: Int!) {
    repository(owner: $owner, name: $repo) {
      pullRequest(number: $number) { ...PrSummaryFields }
    }
  }
  ${PR_SUMMARY_FRAGMENT}`

export const GET_PR_CHECK_RUNS_BY_URL_QUERY = `
  query getPrCheckRunsByUrl($owner: String!, $repo: String!, $number: Int!, $cursor: String) {
    repository(owner: $owner, name: $repo) {
      pullRequest(number: $number) {
        commits(last: 1) {
          nodes {
            commit {
              oid
              statusCheckRollup {
                contexts(first: 100, after: $cursor) {
                  pageInfo { hasNextPage endCursor }
                  nodes {
                    __typename
                    ... on CheckRun {
                      name status conclusion detailsUrl startedAt completedAt
                      checkSuite { app { name logoUrl } workflowRun { workflow { name } } }
                    }
                    ... on StatusContext { context state targetUrl createdAt }
                  }
                }
              }
            }
          }
        }
      }
    }
  }`

export const MARK_READY_MUTATION = `
  mutation MarkReadyForReview($id: ID!) {
    markPullRequestReadyForReview(input: { pullRequestId: $id }) {
      pullRequest { isDraft }
    }
  }`

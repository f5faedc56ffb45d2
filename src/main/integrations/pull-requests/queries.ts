/*
 * Holds the GraphQL texts for pull requests, the types of their answers, and the function that
 * sends the queries. A query goes through the retries, then the shared rate limiter, then the
 * client, and comes back with a mark if parts are missing. The types are written by hand and
 * nothing compares them with the answers at run time, so a text and its type must change together.
 * For further pages, the endCursor of one answer becomes the $cursor of the next query.
 */
import type { GitHubClient } from '../github/index.ts'
import { githubRateLimiter, withRetry } from './pacing.ts'

export interface Answer<Data> {
  data: Data
  /** Whether GitHub has replaced something by null, since it is gone or the token may not see it. */
  isPartial: boolean
}

/** Sends a query to GitHub's GraphQL service, and retries it. Only for queries that change nothing. */
export function ask<Data extends RepositoryAnswer>(
  client: GitHubClient,
  query: string,
  variables: Record<string, string | number | null>,
  signal?: AbortSignal,
): Promise<Answer<Data>> {
  const send = async (): Promise<Answer<Data>> => {
    try {
      // The client takes `request` as an option of its own and does not send it as a variable.
      return { data: await client.graphql<Data>(query, { ...variables, request: { signal } }), isPartial: false }
    } catch (error) {
      // The client throws as soon as an answer lists errors, even if it also has data, and
      // attaches that data to the error.
      const { data } = error as { data?: Data }
      // With the repository, the errors are only about parts of it.
      if (data?.repository) return { data, isPartial: true }
      throw error
    }
  }
  // The limiter is inside the retries, so each attempt takes a token of its own, and a refusal
  // noted by one attempt delays the next.
  return withRetry(() => githubRateLimiter.run(client, send, signal), { signal })
}

/** A list of GitHub's, where null stands for what the token may not see. */
type Nodes<Node> = (Node | null)[] | null

/**
 * A missing list becomes an empty one, so callers can pass the result of optional chaining.
 */
export function present<Node>(nodes: Nodes<Node> | undefined): Node[] {
  return (nodes ?? []).filter(node => node !== null)
}

export interface ActorNode {
  login: string
  avatarUrl: string
  url: string
  // Only accounts of people have an id.
  databaseId?: number | null
  /**
   * Like databaseId, asked for only in the User part of ACTOR, so it is missing for bots and
   * organizations.
   */
  createdAt?: string
  updatedAt?: string
}

/**
 * Has the fields of PrSummaryFields. toNode in mutations.ts builds the same shape from REST
 * answers, so a new required field must be filled there as well.
 */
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
  /**
   * An alias in the fragment for the total of `commits`; null when the node was made from a REST
   * answer.
   */
  commitCount: { totalCount: number } | null
  body: string | null
  additions: number
  deletions: number
  changedFiles: number
  mergeable: string
  mergeStateStatus: string | null
  author: ActorNode | null
  /** What the author is to the repository, such as "MEMBER". */
  authorAssociation?: string | null
  /**
   * Null once the fork has been deleted, for example.
   */
  headRepository: { url: string; owner?: { login: string } } | null
  isCrossRepository: boolean
  baseRepository: { url: string } | null
  labels: { nodes: Nodes<{ name: string; color: string | null }> } | null
  assignees: { nodes: Nodes<ActorNode> }
  reviewDecision: string | null
}

interface Page<Node> {
  nodes: Nodes<Node>
  pageInfo: { hasNextPage: boolean; endCursor: string | null }
}

/**
 * ask needs this field in each answer, because it decides by it whether data that came with errors
 * is usable.
 */
interface RepositoryAnswer {
  repository: object | null
}

export interface PullRequestsAnswer extends RepositoryAnswer {
  /**
   * Only SYNC_PRS_QUERY asks for totalCount.
   */
  repository: { pullRequests: Page<PullRequestNode> & { totalCount?: number } } | null
}

export interface PullRequestAnswer extends RepositoryAnswer {
  repository: { pullRequest: PullRequestNode | null } | null
}

/** A check run, or a commit status. */
export type CheckNode =
  | {
      /**
       * Only check runs have `name` and only commit statuses have `context`, which tells the two
       * apart.
       */
      name: string
      status: string
      /**
       * Null until the run has completed.
       */
      conclusion: string | null
      detailsUrl: string | null
      startedAt: string | null
      completedAt: string | null
      checkSuite: {
        app: { name: string; logoUrl: string } | null
        workflowRun: { event: string; workflow: { name: string } } | null
      } | null
    }
  | { context: string; state: string; targetUrl: string | null; createdAt: string }

export interface ChecksAnswer extends RepositoryAnswer {
  repository: {
    pullRequest: {
      /**
       * Has at most one commit, since the query asks for the last one. Its rollup is null if
       * nothing has reported a check for it.
       */
      commits: { nodes: Nodes<{ commit: { statusCheckRollup: { contexts: Page<CheckNode> } | null } }> }
    } | null
  } | null
}

/**
 * GitHub's Actor type lacks the fields in the User part, so they must be asked for by type.
 */
const ACTOR = 'login avatarUrl url ... on User { databaseId createdAt updatedAt }'

/**
 * Each query that uses the fragment must append this text. It is not exported, since
 * queries.test.ts validates every exported string by itself, and a fragment that no query uses is
 * invalid. Labels and assignees beyond the first ten are left out.
 */
const PR_SUMMARY_FRAGMENT = `
  fragment PrSummaryFields on PullRequest {
    number title url state isDraft createdAt updatedAt
    headRefName headRefOid baseRefName baseRefOid
    commitCount: commits { totalCount }
    body additions deletions changedFiles mergeable mergeStateStatus
    author { ${ACTOR} }
    authorAssociation
    headRepository { nameWithOwner url owner { login } }
    isCrossRepository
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

/**
 * Has the same order and fields as SYNC_PRS_QUERY, but pages of 50 instead of 25 and no total.
 */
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

/**
 * The cursor moves through the checks of the last commit, not through commits. With 130 checks,
 * the first page has 100 and the second 30.
 */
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
                      checkSuite { app { name logoUrl } workflowRun { event workflow { name } } }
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

export interface MarkReadyAnswer {
  markPullRequestReadyForReview: { pullRequest: { updatedAt: string } | null } | null
}

/**
 * Sent by markReadyForReview directly and not by ask, which would repeat it after a failure and
 * expects a repository in the answer.
 */
export const MARK_READY_MUTATION = `
  mutation MarkReadyForReview($id: ID!) {
    markPullRequestReadyForReview(input: { pullRequestId: $id }) {
      pullRequest { isDraft updatedAt }
    }
  }`

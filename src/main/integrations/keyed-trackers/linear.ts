/*
 * Checks a Linear key and reads Linear issues over GraphQL, then turns them into the issue shape
 * the rest of the program shares. The key comes in with each call and goes through one request
 * helper, so nothing is remembered between calls. A read picks one of two queries, unwraps the
 * nodes and maps them one by one. Failures are not caught here: they reach the caller, which can
 * have them put into words by `explain`.
 */
import { errorMessage } from '#shared/error-message.ts'
import type { Issue } from '#shared/issues.ts'

import { serviceAddress } from '../../core/http/index.ts'
import { TrackerRequestError } from '../trackers/index.ts'
import { requestGraphql } from './graphql.ts'
import type { KeyedApi } from './keyed-tracker.ts'

interface LinearIssue {
  identifier: string
  title: string
  description: string | null
  url: string | null
  branchName: string | null
  state: { name: string } | null
  project: { name: string } | null
  assignee: { name: string; displayName: string } | null
  updatedAt: string | null
}

/**
 * Both queries ask for this same set, so `toIssue` can map a listed and a found issue alike. A
 * field that `toIssue` newly needs must be added here and in `LinearIssue`.
 */
const FIELDS = `
  id identifier title description url branchName
  state { name type color } team { name key } project { name } assignee { displayName name }
  updatedAt`

/** Linear sends "canceled". The other spelling is only there in case an older service uses it. */
const LIST = `
  query ListIssues($limit: Int!) {
    issues(
      first: $limit
      orderBy: updatedAt
      filter: { state: { type: { nin: ["completed", "canceled", "cancelled", "duplicate"] } } }
    ) { nodes { ${FIELDS} } }
  }`

/**
 * Unlike the list, this has no filter on the state, so a search can also bring up completed or
 * canceled issues.
 */
const SEARCH = `
  query SearchIssues($term: String!, $limit: Int!) {
    searchIssues(term: $term, first: $limit) { nodes { ${FIELDS} } }
  }`

const VIEWER = 'query Viewer { viewer { displayName organization { name } } }'

/**
 * Linear gets the key as it is, without a "Bearer" prefix.
 */
function ask<Data>(key: string, query: string, variables?: Record<string, unknown>): Promise<Data> {
  return requestGraphql(
    serviceAddress('TOLVAN_LINEAR_API_URL', 'https://api.linear.app/graphql'),
    key,
    query,
    variables,
  )
}

export const linearApi: KeyedApi = {
  type: 'linear',
  keyName: 'Linear token',
  keyRequired: 'A Linear API token is required.',
  maxLimit: 200,
  notConnected: 'Linear token not set. Connect Linear in settings first.',

  async verify(key) {
    const { viewer } = await ask<{ viewer: { displayName: string; organization: { name: string } | null } }>(
      key,
      VIEWER,
    )
    // `||` rather than `??` lets an empty organization name fall back to the person's name, and
    // two empty names to undefined.
    return viewer.organization?.name || viewer.displayName || undefined
  },

  async readIssues(key, { limit, searchTerm: term }) {
    type Found = Partial<Record<'issues' | 'searchIssues', { nodes: LinearIssue[] }>>
    // An empty search term counts as none and gives the list.
    const found = await (term ? ask<Found>(key, SEARCH, { term, limit }) : ask<Found>(key, LIST, { limit }))
    // The answer holds the field of the one query that was sent. With neither field present, the
    // result is an empty list instead of an error.
    const { nodes = [] } = found.issues ?? found.searchIssues ?? {}
    // Taken once after the answer, so all issues of one read carry the same time.
    const fetchedAt = new Date().toISOString()
    return nodes.map(issue => toIssue(issue, fetchedAt))
  },

  // Words from the service win. If they are empty, or the error is of another kind, the general
  // message is used.
  explain: error => (error instanceof TrackerRequestError && error.words) || errorMessage(error),
}

function toIssue(issue: LinearIssue, fetchedAt: string): Issue {
  const { assignee } = issue
  // `url` turns into an empty text when missing, other missing values into undefined. An assignee
  // without any name leaves an empty list, while no assignee at all gives undefined.
  return {
    provider: 'linear',
    identifier: issue.identifier,
    title: issue.title,
    url: issue.url ?? '',
    description: issue.description ?? undefined,
    branchName: issue.branchName ?? undefined,
    status: issue.state?.name,
    assignees: assignee ? [assignee.name || assignee.displayName].filter(Boolean) : undefined,
    project: issue.project?.name,
    updatedAt: issue.updatedAt ?? undefined,
    fetchedAt,
  }
}

/*
 * Reads the threads of a Plain workspace over GraphQL and presents them as issues. A read either
 * lists or searches; both helpers unwrap their own nesting and return plain threads, so that one
 * mapping serves both. The key is passed along with each call and not kept. Errors go to the
 * caller untouched, and `explain` later turns their status into advice.
 */
import { errorMessage } from '#shared/error-message.ts'
import type { Issue } from '#shared/issues.ts'

import { serviceAddress } from '../../core/http/index.ts'
import { TrackerRequestError } from '../trackers/index.ts'
import { requestGraphql } from './graphql.ts'
import type { KeyedApi } from './keyed-tracker.ts'

interface Thread {
  id: string
  ref: string | null
  title: string | null
  previewText: string | null
  description: string | null
  status: string | null
  updatedAt: { iso8601: string } | null
}

const FIELDS = 'id ref title previewText description status updatedAt { iso8601 }'

/** The open threads, the newest first. */
const LIST = `
  query ListThreads($first: Int!) {
    threads(filters: { statuses: [TODO] }, sortBy: { field: CREATED_AT, direction: DESC }, first: $first) {
      edges { node { ${FIELDS} } }
    }
  }`

/**
 * Hits come wrapped in one more level, `node.thread`, than in the list. No status is asked for
 * here, so the search is not limited to open threads as the list is.
 */
const SEARCH = `
  query SearchThreads($term: String!, $first: Int!) {
    searchThreads(searchQuery: { term: $term }, first: $first) { edges { node { thread { ${FIELDS} } } } }
  }`

/**
 * Reads a single thread id, so the check uses the same `threads` field that the list needs later.
 */
const VERIFY = 'query VerifyKey { threads(first: 1) { edges { node { id } } } }'

function ask<Data>(key: string, query: string, variables?: Record<string, unknown>): Promise<Data> {
  const address = serviceAddress('TOLVAN_PLAIN_API_URL', 'https://core-api.uk.plain.com/graphql/v1')
  // Plain expects the key as a bearer token, so the prefix is added here and callers pass the bare
  // key.
  return requestGraphql(address, `Bearer ${key}`, query, variables)
}

/** Its issues are the threads of a support desk. */
export const plainApi: KeyedApi = {
  type: 'plain',
  keyName: 'Plain API key',
  keyRequired: 'A Plain API key is required.',
  maxLimit: 100,
  notConnected: 'Plain is not configured. Connect Plain in settings.',

  async verify(key) {
    // The answer itself is not looked at: a key passes unless the request rejects.
    await ask(key, VERIFY)
    // The query asks for no account name, so there is none to show.
    return undefined
  },

  async readIssues(key, { limit: first, searchTerm: term }) {
    // An empty term counts as no search and gives the open threads.
    const threads = term ? await search(key, term, first) : await list(key, first)
    const fetchedAt = new Date().toISOString()
    return threads.map(thread => toIssue(thread, fetchedAt))
  },

  explain(error) {
    // Any other error gets no status, so it passes the three checks below and ends at its general
    // message.
    const { status, words } = error instanceof TrackerRequestError ? error : { status: undefined, words: '' }
    if (status === 401) return 'Plain authentication failed. Check your API key.'
    if (status === 403) {
      return 'Insufficient permissions: this key cannot read threads. Ensure thread read permissions are enabled.'
    }
    if (status === 429) return 'Plain API rate limit exceeded. Please try again shortly.'
    // For other statuses the service's own words are used, unless they are empty.
    return words || errorMessage(error)
  },
}

async function list(key: string, first: number): Promise<Thread[]> {
  const { threads } = await ask<{ threads: { edges: { node: Thread }[] } }>(key, LIST, { first })
  return threads.edges.map(({ node }) => node)
}

async function search(key: string, term: string, first: number): Promise<Thread[]> {
  type Found = { searchThreads: { edges: { node: { thread: Thread } }[] } }
  const { searchThreads } = await ask<Found>(key, SEARCH, { term, first })
  return searchThreads.edges.map(({ node }) => node.thread)
}

function toIssue(thread: Thread, fetchedAt: string): Issue {
  // An empty `ref` falls back to the id because of `||`. The description is the preview text, and
  // the full one only if the preview is null. No address is asked from Plain, so `url` stays
  // empty.
  return {
    provider: 'plain',
    identifier: thread.ref || thread.id,
    title: thread.title ?? '',
    url: '',
    description: thread.previewText ?? thread.description ?? undefined,
    status: thread.status ?? undefined,
    updatedAt: thread.updatedAt?.iso8601,
    fetchedAt,
  }
}

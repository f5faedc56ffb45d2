import { errorMessage } from '#shared/error-message.ts'
import type { Issue } from '#shared/issues.ts'

import { serviceAddress } from '../../core/http/index.ts'
import { requestJson, TrackerRequestError } from '../trackers/index.ts'
import type { KeyedApi } from './keyed-tracker.ts'

interface Post {
  id: string
  slug?: string | null
  title?: string | null
  postUrl?: string | null
  /** HTML. */
  content?: string | null
  status?: { name?: string; type?: string } | null
  tags?: { name?: string }[] | null
  updatedAt?: string | null
}

async function readPosts(key: string, query: Record<string, string>): Promise<Post[]> {
  const address = new URL('/v2/posts', serviceAddress('TOLVAN_FEATUREBASE_API_URL', 'https://do.featurebase.app'))
  address.search = new URLSearchParams(query).toString()
  const headers = { Authorization: `Bearer ${key}`, 'Featurebase-Version': '2026-01-01.nova' }
  const { data } = await requestJson<{ data?: Post[] }>(address.href, { headers })
  return data ?? []
}

/** Its issues are the posts of a board where people ask for things. */
export const featurebaseApi: KeyedApi = {
  type: 'featurebase',
  keyName: 'Featurebase API key',
  keyRequired: 'A Featurebase API key is required.',
  maxLimit: 100,
  notConnected: 'Featurebase is not configured. Connect Featurebase in settings.',

  async verify(key) {
    await readPosts(key, { limit: '1' })
    return undefined
  },

  async readIssues(key, { limit, searchTerm }) {
    const order = { limit: String(limit), sortBy: 'recent', sortOrder: 'desc' }
    const posts = await readPosts(key, { ...order, ...(searchTerm && { q: searchTerm }) })
    const fetchedAt = new Date().toISOString()
    return posts.map(post => toIssue(post, fetchedAt))
  },

  explain(error) {
    if (!(error instanceof TrackerRequestError)) return errorMessage(error)
    const { status = 0, words, message } = error
    if (status === 401) return 'Featurebase authentication failed. Check your API key.'
    if (status === 403) return 'Featurebase API key was accepted but is missing required permissions.'
    if (status === 429) return 'Featurebase API rate limit exceeded. Please try again shortly.'
    if (status >= 500) return 'Featurebase API is temporarily unavailable. Please try again.'
    return words || message
  },
}

function toIssue(post: Post, fetchedAt: string): Issue {
  const tags = (post.tags ?? []).flatMap(({ name }) => name || [])
  return {
    provider: 'featurebase',
    identifier: post.slug || post.id,
    title: post.title ?? '',
    url: post.postUrl ?? '',
    description: stripHtml(post.content ?? '') || undefined,
    status: post.status?.name || post.status?.type,
    project: tags.join(', ') || undefined,
    updatedAt: post.updatedAt ?? undefined,
    fetchedAt,
  }
}

const ENTITIES: [RegExp, string][] = [
  [/&nbsp;/g, ' '],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&quot;/g, '"'],
  [/&#39;|&apos;/g, "'"],
  // Must be the last one, or a written "&amp;lt;" would turn into "<".
  [/&amp;/g, '&'],
]

/** The text as a person reads it on the page. */
function stripHtml(html: string): string {
  const lines = html.replace(/<br\s*\/?>|<\/p>/gi, '\n')
  // After the last ">" there is no tag. To search for its end from each "<" there could take minutes.
  const end = lines.lastIndexOf('>') + 1
  const text = lines.slice(0, end).replace(/<[^>]*>/g, '') + lines.slice(end)
  return ENTITIES.reduce((rest, [entity, character]) => rest.replace(entity, character), text).trim()
}

/*
 * Describes to the shared tracker code how to sign in to a Forgejo server and read its account and
 * open issues. The `ask` function that is passed in makes the requests, so only paths, parameters
 * and the conversion to `Issue` are found here.
 */
import type { Issue } from '#shared/issues.ts'

import type { HostedApi } from './hosted-tracker.ts'

interface Person {
  login: string
  full_name?: string
}

interface ForgejoIssue {
  number: number
  title: string
  html_url: string
  body?: string
  state: string
  assignee: Person | null
  updated_at: string
}

/** Version 1 of its REST interface. */
export const forgejoApi: HostedApi = {
  type: 'forgejo',
  name: 'Forgejo',
  resource: 'repository',
  authorize: token => ({ Authorization: `token ${token}` }),

  async readAccount(ask) {
    const { login, full_name } = await ask<Person>('/api/v1/user')
    return { username: login, displayName: full_name || login }
  },

  async readIssues(ask, slug, { limit, searchTerm }) {
    // The first part is the owner and the rest the repository: "group/app" gives "group" and
    // "app". A slug without a slash leaves `repo` empty and is refused.
    const [owner = '', ...rest] = slug.split('/')
    const repo = rest.join('/')
    if (!repo) throw new Error('Unable to extract owner/repo from remote URL.')
    const path = `/api/v1/repos/${encodeURIComponent(owner)}/${encodeURIComponent(repo)}/issues`
    const issues = await ask<ForgejoIssue[] | null>(path, {
      state: 'open',
      type: 'issues',
      sort: 'recentupdate',
      limit: String(limit),
      ...(searchTerm && { q: searchTerm }),
    })
    // Taken once, so that all issues of one answer carry the same time.
    const fetchedAt = new Date().toISOString()
    return (issues ?? []).map(issue => toIssue(issue, repo, fetchedAt))
  },
}

function toIssue(issue: ForgejoIssue, project: string, fetchedAt: string): Issue {
  // `||` also passes over an empty full name, which `??` would keep.
  const assignee = issue.assignee?.full_name || issue.assignee?.login
  return {
    provider: 'forgejo',
    identifier: `#${issue.number}`,
    title: issue.title,
    url: issue.html_url,
    description: issue.body,
    status: issue.state,
    assignees: assignee ? [assignee] : undefined,
    project,
    updatedAt: issue.updated_at,
    fetchedAt,
  }
}

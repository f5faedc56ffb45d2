import type { Issue } from '#shared/issues.ts'

import type { HostedApi } from './hosted-tracker.ts'

interface Person {
  name?: string
  username?: string
}

interface GitLabIssue {
  /** Its number within the project. */
  iid: number
  title: string
  web_url: string
  description: string | null
  state: string
  assignee?: Person | null
  assignees?: Person[]
  updated_at: string
}

/** Version 4 of its REST interface. */
export const gitlabApi: HostedApi = {
  type: 'gitlab',
  name: 'GitLab',
  resource: 'project',
  authorize: token => ({ 'PRIVATE-TOKEN': token }),

  async readAccount(ask) {
    const { username, name } = await ask<Person>('/api/v4/user')
    return { username, displayName: name || username }
  },

  async readIssues(ask, slug, { limit, searchTerm }) {
    const project = await ask<{ id: number; name: string }>(`/api/v4/projects/${encodeURIComponent(slug)}`)
    const issues = await ask<GitLabIssue[]>(`/api/v4/projects/${project.id}/issues`, {
      state: 'opened',
      order_by: 'updated_at',
      sort: 'desc',
      per_page: String(limit),
      ...(searchTerm && { search: searchTerm, in: 'title,description' }),
    })
    const fetchedAt = new Date().toISOString()
    return issues.map(issue => toIssue(issue, project.name, fetchedAt))
  },
}

function toIssue(issue: GitLabIssue, project: string, fetchedAt: string): Issue {
  const assignee = issue.assignee ?? issue.assignees?.[0]
  const assigneeName = assignee?.name || assignee?.username
  return {
    provider: 'gitlab',
    identifier: `#${issue.iid}`,
    title: issue.title,
    url: issue.web_url,
    description: issue.description || undefined,
    status: issue.state,
    assignees: assigneeName ? [assigneeName] : undefined,
    project,
    updatedAt: issue.updated_at,
    fetchedAt,
  }
}

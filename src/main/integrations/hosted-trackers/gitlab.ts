import type { Issue } from '#shared/issues.ts'

import { parseIssueNumber } from '../trackers/index.ts'
import type { Ask, HostedApi } from './hosted-tracker.ts'

interface Person {
  name?: string
  username?: string
}

interface Project {
  id: number
  name: string
  web_url: string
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
    const project = await ask<Project>(`/api/v4/projects/${encodeURIComponent(slug)}`)
    const [named, issues] = await Promise.all([
      readNamed(ask, project, searchTerm),
      ask<GitLabIssue[]>(`/api/v4/projects/${project.id}/issues`, {
        state: 'opened',
        order_by: 'updated_at',
        sort: 'desc',
        per_page: String(limit),
        ...(searchTerm && { search: searchTerm, in: 'title,description' }),
      }),
    ])
    const found = [...named, ...issues.filter(({ iid }) => iid !== named[0]?.iid)]
    const fetchedAt = new Date().toISOString()
    return found.map(issue => toIssue(issue, project.name, fetchedAt))
  },
}

/** Returns the open issue whose number or address was typed, if there is one. GitLab's search reads only texts. */
async function readNamed(ask: Ask, { id, web_url }: Project, searchTerm = ''): Promise<GitLabIssue[]> {
  const pages = ['-/issues', '-/work_items', 'issues'].map(page => `${web_url}/${page}`)
  const iid = parseIssueNumber(searchTerm, pages)
  if (iid === undefined) return []
  const issue = await ask<GitLabIssue>(`/api/v4/projects/${id}/issues/${iid}`).catch(() => undefined)
  return issue?.state === 'opened' ? [issue] : []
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

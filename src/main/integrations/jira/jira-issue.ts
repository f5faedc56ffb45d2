import type { Issue } from '#shared/issues.ts'

export interface JiraIssue {
  key: string
  fields: {
    summary?: string | null
    description?: DocumentNode | string | null
    updated?: string
    project?: { name?: string } | null
    status?: { name?: string } | null
    assignee?: { displayName?: string } | null
  }
}

/** Jira sends texts as trees, in the Atlassian Document Format. */
interface DocumentNode {
  type: string
  text?: string
  content?: DocumentNode[]
}

/** `pagesUrl` is the address of the site's pages, or an empty text if it is unknown. */
export function normalizeIssues(pagesUrl: string, issues: readonly JiraIssue[]): Issue[] {
  const fetchedAt = new Date().toISOString()
  return issues.map(({ key, fields }) => ({
    provider: 'jira',
    identifier: key,
    title: fields.summary ?? '',
    url: pagesUrl && `${pagesUrl}/browse/${key}`,
    description: fields.description ? flattenAdf(fields.description) : undefined,
    status: fields.status?.name,
    assignees: fields.assignee ? [fields.assignee.displayName ?? ''].filter(Boolean) : undefined,
    project: fields.project?.name,
    updatedAt: fields.updated,
    fetchedAt,
  }))
}

const BLOCKS = ['doc', 'bulletList', 'orderedList']

/** The text alone, with a line for each paragraph and each item of a list. */
function flattenAdf(node: DocumentNode | string): string {
  if (typeof node === 'string') return node
  if (node.type === 'text') return node.text ?? ''
  return (node.content ?? []).map(flattenAdf).join(BLOCKS.includes(node.type) ? '\n' : '')
}

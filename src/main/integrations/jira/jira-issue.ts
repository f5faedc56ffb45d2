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
  /** What a node without content shows: the name of a mentioned person, or the address of a linked page. */
  attrs?: { text?: string; url?: string }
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

/** Nodes that contain text. All others contain blocks, such as paragraphs or the rows of a table. */
const TEXT_BLOCKS = ['paragraph', 'heading', 'codeBlock', 'taskItem', 'decisionItem', 'caption']

/** The text alone, with a line for each paragraph, each item of a list and each cell of a table. */
function flattenAdf(node: DocumentNode | string): string {
  if (typeof node === 'string') return node
  const { type, text, attrs, content } = node
  if (type === 'hardBreak') return '\n'
  if (!content) return text ?? attrs?.text ?? attrs?.url ?? ''
  return content.map(flattenAdf).join(TEXT_BLOCKS.includes(type) ? '' : '\n')
}

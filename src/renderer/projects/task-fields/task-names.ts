import type { Issue } from '#shared/issues.ts'

export const MAX_TASK_NAME_LENGTH = 64

function toSlug(text: string): string {
  return text
    .toLowerCase()
    .replaceAll(/\s+/g, '-')
    .replaceAll(/[^a-z0-9-]/g, '')
    .replaceAll(/-+/g, '-')
}

/** For a name that is being typed, and so may end in a hyphen for the moment. */
export function liveTransformTaskName(text: string): string {
  return toSlug(text).slice(0, MAX_TASK_NAME_LENGTH)
}

/** The name as the task and its branch get it; empty when nothing is left of it. */
export function normalizeTaskName(text: string): string {
  return toSlug(text.trim())
    .replaceAll(/^-+|-+$/g, '')
    .slice(0, MAX_TASK_NAME_LENGTH)
}

/** Linear proposes a branch, after which the task is called too. */
export function getIssueTaskName(issue: Issue | undefined): string | undefined {
  const branch = issue?.provider === 'linear' && issue.branchName?.trim()
  return branch ? normalizeTaskName(branch.replaceAll('/', '-')) || undefined : undefined
}

import type { Issue } from '#shared/issues.ts'

/** Limited, because a task's name is also the name of its branch. */
export const MAX_TASK_NAME_LENGTH = 64

/** Reduces a text to lower-case letters, digits and single hyphens. */
function toSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
}

/** Converts a name while it is typed. A hyphen at the end is kept, because the next word may follow. */
export function liveTransformTaskName(text: string): string {
  return toSlug(text).slice(0, MAX_TASK_NAME_LENGTH)
}

export function normalizeTaskName(text: string): string {
  return toSlug(text.trim()).replace(/^-|-$/g, '').slice(0, MAX_TASK_NAME_LENGTH)
}

/** Linear suggests a branch name for each issue, and uses it to find the work. */
export function getIssueTaskName(issue: Pick<Issue, 'provider' | 'branchName'> | undefined): string | undefined {
  if (issue?.provider !== 'linear') return undefined
  return normalizeTaskName((issue.branchName ?? '').replaceAll('/', '-')) || undefined
}

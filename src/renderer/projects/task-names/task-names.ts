import type { Issue } from '#shared/issues.ts'

/** A task's name is also the name of its branch. */
export const MAX_TASK_NAME_LENGTH = 64

/** Small letters, digits and single hyphens. */
function toSlug(text: string): string {
  return text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^a-z0-9-]/g, '')
    .replace(/-+/g, '-')
}

/** What a field shows while a name is typed: the next word may still come after a hyphen. */
export function liveTransformTaskName(text: string): string {
  return toSlug(text).slice(0, MAX_TASK_NAME_LENGTH)
}

export function normalizeTaskName(text: string): string {
  return toSlug(text.trim()).replace(/^-|-$/g, '').slice(0, MAX_TASK_NAME_LENGTH)
}

/** Linear names a branch for each of its issues, and finds the work by it. */
export function getIssueTaskName(issue: Pick<Issue, 'provider' | 'branchName'> | undefined): string | undefined {
  if (issue?.provider !== 'linear') return undefined
  return normalizeTaskName((issue.branchName ?? '').replaceAll('/', '-')) || undefined
}

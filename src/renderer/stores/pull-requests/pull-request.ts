import type { PullRequest } from '#shared/pull-requests.ts'

/** Returns the first open pull request, or else the newest. */
export function selectCurrentPr(prs: readonly PullRequest[]): PullRequest | undefined {
  const newest = prs.toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
  return prs.find(({ status }) => status === 'open') ?? newest[0]
}

export function getPrNumber({ identifier }: Pick<PullRequest, 'identifier'>): number | null {
  const digits = /^#?(\d+)/.exec(identifier ?? '')?.[1]
  return digits === undefined ? null : Number(digits)
}

import { toRefString, type BranchInfo } from '#shared/git.ts'

/** "main", or "origin/main" on a remote. */
export function getBranchLabel(branch: BranchInfo): string {
  return toRefString({ kind: 'branch', branch })
}

/** Tells branches apart, also a local one from one of a remote with the same label. */
export function branchKey(branch: BranchInfo | undefined): string {
  return branch ? `${branch.type}:${getBranchLabel(branch)}` : ''
}

export const normalizeQuery = (query: string) => query.trim().toLocaleLowerCase()

/** From the best to the worst: the branch's whole name, its whole label, something else. */
export function getExactMatchRank(branch: BranchInfo, normalizedQuery: string): 0 | 1 | 2 {
  if (branch.branch.toLocaleLowerCase() === normalizedQuery) return 0
  return getBranchLabel(branch).toLocaleLowerCase() === normalizedQuery ? 1 : 2
}

/** Puts what was typed in full before all that only contains it. */
export function prioritizeExactBranchMatches<T extends BranchInfo>(branches: readonly T[], query: string): T[] {
  const normalized = normalizeQuery(query)
  if (!normalized) return [...branches]
  return branches.toSorted((a, b) => getExactMatchRank(a, normalized) - getExactMatchRank(b, normalized))
}

import { branchRef, toRefString, type BranchInfo } from '#shared/git.ts'

/** "main", "origin/main". */
export function getBranchLabel(branch: BranchInfo): string {
  return toRefString(branchRef(branch))
}

/** 0 for the branch of that name, 1 for the one that is labelled so, 2 for all others. */
export function getExactMatchRank(branch: BranchInfo, normalizedQuery: string): 0 | 1 | 2 {
  if (branch.branch.toLocaleLowerCase() === normalizedQuery) return 0
  return getBranchLabel(branch).toLocaleLowerCase() === normalizedQuery ? 1 : 2
}

const normalize = (query: string) => query.trim().toLocaleLowerCase()

/** Whoever types a branch's whole name means that branch, however many others hold the same text. */
export function prioritizeExactBranchMatches<B extends BranchInfo>(branches: readonly B[], query: string): B[] {
  const normalized = normalize(query)
  if (normalized === '') return [...branches]
  return branches.toSorted((a, b) => getExactMatchRank(a, normalized) - getExactMatchRank(b, normalized))
}

/** The branches whose label holds the typed text. */
export function findBranches(branches: readonly BranchInfo[], query: string): BranchInfo[] {
  const normalized = normalize(query)
  const matches = branches.filter(branch => getBranchLabel(branch).toLocaleLowerCase().includes(normalized))
  return prioritizeExactBranchMatches(matches, query)
}

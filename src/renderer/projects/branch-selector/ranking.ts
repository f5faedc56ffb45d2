import { branchRef, toRefString, type BranchInfo } from '#shared/git.ts'

/** Returns a label such as "main" or "origin/main". */
export function getBranchLabel(branch: BranchInfo): string {
  return toRefString(branchRef(branch))
}

/** Returns 0 if the branch's name matches, 1 if its label matches, and 2 otherwise. */
export function getExactMatchRank(branch: BranchInfo, normalizedQuery: string): 0 | 1 | 2 {
  if (branch.branch.toLocaleLowerCase() === normalizedQuery) return 0
  return getBranchLabel(branch).toLocaleLowerCase() === normalizedQuery ? 1 : 2
}

const normalize = (query: string) => query.trim().toLocaleLowerCase()

/** Moves exact matches to the top, however many other branches contain the same text. */
export function prioritizeExactBranchMatches<B extends BranchInfo>(branches: readonly B[], query: string): B[] {
  const normalized = normalize(query)
  if (normalized === '') return [...branches]
  return branches.toSorted((a, b) => getExactMatchRank(a, normalized) - getExactMatchRank(b, normalized))
}

/** Returns the branches whose label contains the typed text. */
export function findBranches(branches: readonly BranchInfo[], query: string): BranchInfo[] {
  const normalized = normalize(query)
  const matches = branches.filter(branch => getBranchLabel(branch).toLocaleLowerCase().includes(normalized))
  return prioritizeExactBranchMatches(matches, query)
}

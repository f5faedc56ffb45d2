import type { BranchInfo } from '#shared/git.ts'

/** Converts a stored base, which may begin with the remote's name, to the name of one of the branches. */
export function toShortBranchName(baseRef: string | undefined, branches: readonly BranchInfo[]): string | undefined {
  const name = baseRef?.trim()
  if (!name) return undefined
  const isBranch = (text: string) => branches.some(({ branch }) => branch === text)
  if (isBranch(name)) return name
  const remotes = new Set(branches.flatMap(branch => (branch.type === 'remote' ? branch.remote.name : [])))
  const rests = [...remotes]
    .filter(remote => remote && name.startsWith(`${remote}/`))
    .map(remote => name.slice(remote.length + 1))
  return rests.find(isBranch) ?? name
}

/** Returns the branch that a task was started from, if it still exists, or else the default branch. */
export function resolveInitialBaseBranch(
  branches: readonly BranchInfo[],
  preferredBaseRef: string | undefined,
  defaultBranch: BranchInfo | undefined,
): BranchInfo | undefined {
  const name = toShortBranchName(preferredBaseRef, branches)
  const found = branches.filter(({ branch }) => branch === name)
  return found.find(({ type }) => type === 'local') ?? found[0] ?? defaultBranch
}

import type { FileChange, FullGitStatus } from '#shared/git.ts'

// What a status will be once git has done what was asked of it.

type IsMeant = (change: FileChange) => boolean

export function afterStaging({ staged, unstaged, ...status }: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const left = unstaged.filter(change => !isMeant(change))
  return withLists(status, join(staged, unstaged.filter(isMeant)).toSorted(byPath), left)
}

export function afterUnstaging({ staged, unstaged, ...status }: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const left = staged.filter(change => !isMeant(change))
  // As git has it, files that it does not track come last.
  const isUntracked = ({ status: kind }: FileChange) => Number(kind === 'added')
  const all = join(unstaged, staged.filter(isMeant))
  return withLists(
    status,
    left,
    all.toSorted((a, b) => isUntracked(a) - isUntracked(b) || byPath(a, b)),
  )
}

export function afterDiscarding(status: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  return { ...status, unstaged: status.unstaged.filter(change => !isMeant(change)) }
}

export function afterCommit(status: FullGitStatus): FullGitStatus {
  return withLists(status, [], status.unstaged)
}

function withLists(
  status: Pick<FullGitStatus, 'currentBranch'>,
  staged: FileChange[],
  unstaged: FileChange[],
): FullGitStatus {
  const { currentBranch } = status
  const totals = { totalAdded: sumOf('additions', staged), totalDeleted: sumOf('deletions', staged) }
  return { currentBranch, staged, unstaged, ...totals }
}

export function sumOf(count: 'additions' | 'deletions', changes: readonly FileChange[]): number {
  return changes.reduce((total, change) => total + change[count], 0)
}

function byPath(a: FileChange, b: FileChange): number {
  if (a.path === b.path) return 0
  return a.path < b.path ? -1 : 1
}

/** One entry for each file. One that is in both lists keeps the status of the first, unless another is given. */
function join(
  changes: readonly FileChange[],
  more: readonly FileChange[],
  status?: FileChange['status'],
): FileChange[] {
  const joined = new Map(changes.map(change => [change.path, change]))
  for (const change of more) {
    const other = joined.get(change.path)
    const both = other && {
      path: change.path,
      status: status ?? other.status,
      additions: other.additions + change.additions,
      deletions: other.deletions + change.deletions,
    }
    joined.set(change.path, both ?? change)
  }
  return [...joined.values()]
}

/** One entry for each file, also for one that has staged changes and others. */
export function mergeChanges({ staged, unstaged }: FullGitStatus): FileChange[] {
  return join(staged, unstaged, 'modified')
}

import type { FileChange, FullGitStatus } from '#shared/git.ts'

// Functions that predict the git status after a command.

type IsMeant = (change: FileChange) => boolean

export function afterStaging({ staged, unstaged, ...status }: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const left = unstaged.filter(change => !isMeant(change))
  return withLists(status, join(staged, unstaged.filter(isMeant)).toSorted(byPath), left)
}

export function afterUnstaging({ staged, unstaged, ...status }: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const left = staged.filter(change => !isMeant(change))
  // Git lists untracked files last.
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

export function afterCommit(
  { staged, unstaged, ...status }: FullGitStatus,
  isMeant: IsMeant = () => true,
): FullGitStatus {
  const left = staged.filter(change => !isMeant(change))
  return withLists({ ...status, isMerging: false }, left, unstaged)
}

function withLists(
  status: Omit<FullGitStatus, 'staged' | 'unstaged'>,
  staged: FileChange[],
  unstaged: FileChange[],
): FullGitStatus {
  const totals = { totalAdded: sumOf('additions', staged), totalDeleted: sumOf('deletions', staged) }
  return { ...status, staged, unstaged, ...totals }
}

export function sumOf(count: 'additions' | 'deletions', changes: readonly FileChange[]): number {
  return changes.reduce((total, change) => total + change[count], 0)
}

function byPath(a: FileChange, b: FileChange): number {
  if (a.path === b.path) return 0
  return a.path < b.path ? -1 : 1
}

/** Merges two lists into one entry per file. A file in both lists keeps its first status, unless `status` is given. */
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
      ...(change.fileCount !== undefined && { fileCount: change.fileCount + (other.fileCount ?? 0) }),
    }
    joined.set(change.path, both ?? change)
  }
  return [...joined.values()]
}

/** Returns one entry per file, even if it has both staged and unstaged changes. */
export function mergeChanges({ staged, unstaged }: FullGitStatus): FileChange[] {
  return join(staged, unstaged, 'modified')
}

import type { FileChange, FullGitStatus } from '#shared/git.ts'

// What a status will be once git has done what was asked of it, for the files whose paths are meant.

type IsMeant = (change: FileChange) => boolean

function withLists(status: FullGitStatus, staged: FileChange[], unstaged: FileChange[]): FullGitStatus {
  return {
    ...status,
    staged,
    unstaged,
    totalAdded: sumOf('additions', staged),
    totalDeleted: sumOf('deletions', staged),
  }
}

export function sumOf(count: 'additions' | 'deletions', changes: readonly FileChange[]): number {
  return changes.reduce((total, change) => total + change[count], 0)
}

export function afterStaging(status: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const { staged, unstaged } = status
  return withLists(status, [...staged, ...unstaged.filter(isMeant)], unstaged.filter(not(isMeant)))
}

export function afterUnstaging(status: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  const { staged, unstaged } = status
  return withLists(status, staged.filter(not(isMeant)), [...unstaged, ...staged.filter(isMeant)])
}

export function afterDiscarding(status: FullGitStatus, isMeant: IsMeant): FullGitStatus {
  return { ...status, unstaged: status.unstaged.filter(not(isMeant)) }
}

export function afterCommit(status: FullGitStatus): FullGitStatus {
  return withLists(status, [], status.unstaged)
}

function not(isMeant: IsMeant): IsMeant {
  return change => !isMeant(change)
}

/** One entry for each file, also for one that has staged changes and others. */
export function mergeChanges({ staged, unstaged }: FullGitStatus): FileChange[] {
  const merged = new Map<string, FileChange>()
  for (const change of [...staged, ...unstaged]) {
    const other = merged.get(change.path)
    merged.set(change.path, other ? mergeTwo(other, change) : change)
  }
  return [...merged.values()]
}

function mergeTwo(a: FileChange, b: FileChange): FileChange {
  return {
    path: a.path,
    status: 'modified',
    additions: a.additions + b.additions,
    deletions: a.deletions + b.deletions,
  }
}

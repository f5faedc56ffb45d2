import { commitRef, type FileChange, type GitRef, type ObjectRef } from '#shared/git.ts'

/** What is compared: a file on disk with HEAD, a staged one with HEAD, a pull request with its base, or two refs. */
export type DiffGroup = 'disk' | 'staged' | 'pr' | 'git'

/** One file's difference, as it is opened. */
export interface DiffTarget {
  path: string
  /** From before it was renamed here: git still has it there. */
  oldPath?: string
  /** "disk" for the group of that name, where the changed side is the file itself. */
  type: 'disk' | 'git'
  group: DiffGroup
  originalRef: GitRef
  /** Absent where the changed side is the file on disk or in the index. */
  modifiedRef?: ObjectRef
  /** Of the group "pr". */
  prNumber?: number
}

export function diffTypeOf(group: DiffGroup): DiffTarget['type'] {
  return group === 'disk' ? 'disk' : 'git'
}

/** Whether a file is still among the changes. News of a new name comes a moment later than that. */
export function isListed(
  changes: readonly FileChange[],
  { path, oldPath }: Pick<DiffTarget, 'path' | 'oldPath'>,
): boolean {
  return changes.some(change => change.path === path || (change.path === oldPath && change.status !== 'deleted'))
}

/** A change that is not committed yet. */
export function uncommittedTarget(path: string, group: 'disk' | 'staged'): DiffTarget {
  return { path, type: diffTypeOf(group), group, originalRef: commitRef('HEAD') }
}

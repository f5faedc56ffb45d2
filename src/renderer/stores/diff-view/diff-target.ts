import { commitRef, type ChangeStatus, type FileChange, type GitRef, type ObjectRef } from '#shared/git.ts'

/** What is compared: a file on disk with HEAD, a staged file with HEAD, a pull request with its base, or two refs. */
export type DiffGroup = 'disk' | 'staged' | 'pr' | 'git'

/** Identifies the diff of one file. */
export interface DiffTarget {
  path: string
  /** The file's name in git, if it was renamed in this window. */
  oldPath?: string
  /** "disk" when the changed side is the file on disk. */
  type: 'disk' | 'git'
  group: DiffGroup
  originalRef: GitRef
  /** Missing when the changed side is the file on disk or in the index. */
  modifiedRef?: ObjectRef
  /** Set for the group "pr". */
  prNumber?: number
}

/** What the tab of a file compares it with. */
export interface DiffComparison {
  diffGroup: DiffGroup
  originalRef: GitRef
  modifiedRef?: ObjectRef
  oldPath?: string
  status?: ChangeStatus
}

/** What tells the diffs of a task apart, since a file has one tab for each kind of comparison. */
export type ShownDiff = Pick<DiffTarget, 'path' | 'group'>

/** What the person has typed in the files of a task and not saved or sent yet. */
export interface TypedTexts {
  isIn(diff: ShownDiff): boolean
  /** The files with unsaved text. */
  readonly unsavedPaths: readonly string[]
  /** The files that were saved after this time of `performance.now()`. */
  savedSince(time: number): string[]
  /** Returns whether all were saved. Shows errors, and asks if others have changed a file too. */
  saveFiles(paths: string[]): Promise<boolean>
}

export function diffTypeOf(group: DiffGroup): DiffTarget['type'] {
  return group === 'disk' ? 'disk' : 'git'
}

/**
 * Whether a file is still among the changes. It is also found by its old name, because git reports a rename a little
 * later.
 */
export function isListed(
  changes: readonly FileChange[],
  { path, oldPath }: Pick<DiffTarget, 'path' | 'oldPath'>,
): boolean {
  return changes.some(change => change.path === path || (change.path === oldPath && change.status !== 'deleted'))
}

/** Returns the diff of an uncommitted change. */
export function uncommittedTarget(path: string, group: 'disk' | 'staged'): DiffTarget {
  return { path, type: diffTypeOf(group), group, originalRef: commitRef('HEAD') }
}

import { HEAD_MODE, STAGED_MODE, type FileChange, type GitRef } from '#shared/git.ts'

import { useProvisionedTask } from '../../parts/task-context/index.ts'
import type { DiffTarget } from '../../stores/diff-view/index.ts'
import { getPrNumber } from '../../stores/pull-requests/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'
import { useMergeBase } from './use-merge-base.ts'

/** One side of a diff. With `ref` it is the version in git, and without it the file itself, which can be edited. */
export interface DiffSide {
  path: string
  ref?: GitRef
}

export interface DiffSides {
  original: DiffSide & { ref: GitRef }
  modified: DiffSide
}

/** Returns both sides of a diff, or undefined until they are known. Must be called in an observer. */
export function useDiffSides(target: DiffTarget): DiffSides | undefined {
  const { path, group, originalRef, modifiedRef = HEAD_MODE } = target
  const task = useProvisionedTask()
  const mergeBase = useMergeBase(task, originalRef, modifiedRef, group === 'pr')
  const change = findChange(task, target)
  // Once a rename has been committed, git has the file under its new name.
  const oldPath = change?.oldPath ?? (change?.status === 'modified' ? path : (target.oldPath ?? path))
  switch (group) {
    case 'disk':
      return { original: { path: oldPath, ref: HEAD_MODE }, modified: { path } }
    case 'staged':
      return { original: { path: oldPath, ref: HEAD_MODE }, modified: { path, ref: STAGED_MODE } }
    case 'pr':
      return mergeBase && { original: { path: oldPath, ref: mergeBase }, modified: { path, ref: modifiedRef } }
    default:
      return { original: { path: target.oldPath ?? path, ref: originalRef }, modified: { path, ref: modifiedRef } }
  }
}

/** Returns what is known about the file's change, or undefined if it is not listed any more. */
export function findChange(
  { workspace }: ProvisionedTask,
  { path, group, prNumber }: DiffTarget,
): FileChange | undefined {
  const { git, pr } = workspace
  const request = group === 'pr' && pr.pullRequests.find(each => getPrNumber(each) === prNumber)
  const changes = request ? (pr.getFiles(request).data ?? []) : [...git.stagedFileChanges, ...git.unstagedFileChanges]
  return (
    changes.find(change => change.path === path && change.oldPath !== undefined) ??
    changes.find(change => change.path === path)
  )
}

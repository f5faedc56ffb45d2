import { useEffect, useState } from 'react'

import { HEAD_MODE, STAGED_MODE, type GitRef } from '#shared/git.ts'

import type { DiffGroup } from '../../stores/diff-view/index.ts'
import { isBinaryForDiff } from '../../stores/model-addresses/index.ts'
import { modelRegistry, type ModelHandle, type WorkingCopy } from '../../stores/models/index.ts'

/** Loads both sides of a file's diff before it is opened, and keeps them while the list is mounted. */
export function usePrefetchDiffModels(
  { projectId, workspaceId }: WorkingCopy,
  group: DiffGroup,
  originalRef: GitRef = HEAD_MODE,
  modifiedRef: GitRef = HEAD_MODE,
): (filePath: string) => void {
  const [held] = useState(() => new Map<string, ModelHandle[]>())
  useEffect(
    () => () => {
      for (const model of [...held.values()].flat()) model.release()
      held.clear()
    },
    [held],
  )
  return filePath => {
    if (held.has(filePath) || isBinaryForDiff(filePath)) return
    const file = { projectId, workspaceId, filePath }
    // Undefined for the file on disk.
    const modified = { disk: undefined, staged: STAGED_MODE, pr: modifiedRef, git: modifiedRef }[group]
    held.set(filePath, [modelRegistry.registerModel(file, originalRef), modelRegistry.registerModel(file, modified)])
  }
}

import { useState } from 'react'

import { getTaskGitStore } from '../../stores/app-state/index.ts'

/** Runs a request, but never twice at the same time. The git store shows errors. */
function useAction(run: () => Promise<unknown> | undefined): [start: () => void, isRunning: boolean] {
  const [isRunning, setIsRunning] = useState(false)
  const start = () => {
    if (isRunning) return
    setIsRunning(true)
    Promise.resolve(run())
      .catch(() => {})
      .finally(() => setIsRunning(false))
  }
  return [start, isRunning]
}

/** The git commands that sync a live task's branch with its remote. Must be called in an observer. */
export function useGitActions(projectId: string, taskId: string) {
  const git = getTaskGitStore(projectId, taskId)
  const [fetch, isFetching] = useAction(() => git?.fetchRemote())
  const [pull, isPulling] = useAction(() => git?.pull())
  return {
    hasUpstream: git?.isBranchPublished ?? false,
    aheadCount: git?.aheadCount ?? 0,
    behindCount: git?.behindCount ?? 0,
    fetch,
    isFetching,
    pull,
    isPulling,
    push: () => void git?.push().catch(() => {}),
    isPushing: git?.isPushing ?? false,
  }
}

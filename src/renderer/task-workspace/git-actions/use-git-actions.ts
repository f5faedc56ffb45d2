import { useState } from 'react'

import { getTaskGitStore } from '../../core/app-state/index.ts'

/** A request that runs once at a time. Whoever starts it need not wait: the git store says what went wrong. */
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

/** What a live task's branch can exchange with its remote. To be called in an observer. */
export function useGitActions(projectId: string, taskId: string) {
  const git = getTaskGitStore(projectId, taskId)
  const [fetch, isFetching] = useAction(() => git?.fetchRemote())
  const [pull, isPulling] = useAction(() => git?.pull())
  const [push, isPushing] = useAction(() => git?.push())
  const [publish, isPublishing] = useAction(() => git?.publishBranch())
  return {
    hasUpstream: git?.isBranchPublished ?? false,
    aheadCount: git?.aheadCount ?? 0,
    behindCount: git?.behindCount ?? 0,
    fetch,
    isFetching,
    pull,
    isPulling,
    push,
    isPushing,
    publish,
    isPublishing,
  }
}

import { getTaskGitStore } from '../../stores/app-state/index.ts'

/** The git commands that sync a live task's branch with its remote. The git store shows errors. Only for MobX observers. */
export function useGitActions(projectId: string, taskId: string) {
  const git = getTaskGitStore(projectId, taskId)
  return {
    hasUpstream: git?.isBranchPublished ?? false,
    aheadCount: git?.aheadCount ?? 0,
    behindCount: git?.behindCount ?? 0,
    fetch: () => void git?.fetchRemote().catch(() => {}),
    isFetching: git?.isFetching ?? false,
    pull: () => void git?.pull().catch(() => {}),
    isPulling: git?.isPulling ?? false,
    push: () => void git?.push().catch(() => {}),
    isPushing: git?.isPushing ?? false,
  }
}

import type { DetachedHead } from '#shared/git.ts'

import { showModal } from '../../core/modal-host/index.ts'
import { getProjectStore, getRegisteredTaskData } from '../../stores/app-state/index.ts'
import type { ProvisionedTask } from '../../stores/tasks/index.ts'

interface Publishing {
  label: 'Publish' | 'Add Remote'
  /** Says what will happen, or why nothing can. */
  hint: string
  isPossible: boolean
  run: () => void
}

/** What "Publish" does for the branch that is checked out. Without a remote, the person is asked for one. */
export function getPublishing(task: ProvisionedTask): Publishing {
  const { projectId, taskId, workspaceId, repositoryStore } = task
  const { git } = task.workspace
  const { branchName, fullStatus } = git
  const areRemotesKnown = repositoryStore.remoteData.data !== null
  const isPossible = branchName !== null && areRemotesKnown
  const hasRemote = repositoryStore.mayHaveRemote
  const addRemote = () => {
    if (branchName === null) return
    const projectName = getProjectStore(projectId)?.name ?? 'repository'
    const sourceBranch = getRegisteredTaskData(projectId, taskId)?.sourceBranch?.branch
    showModal('addRemoteModal', { projectId, projectName, branchName, sourceBranch, workspaceId })
  }
  const hint = hasRemote ? 'Publish branch' : 'Create or link a remote, then publish this branch'
  return {
    label: hasRemote ? 'Publish' : 'Add Remote',
    hint: branchName === null ? explainMissingBranch(fullStatus.data?.detachedHead) : hint,
    isPossible,
    run: hasRemote ? () => void git.publishBranch().catch(() => {}) : addRemote,
  }
}

/** Says why there is no branch that could be pushed. */
export function explainMissingBranch(head: DetachedHead | undefined): string {
  if (!head) return 'Create an initial commit first.'
  const { rebasing, commit } = head
  return rebasing === undefined
    ? `The commit ${commit} is checked out without a branch. To keep new commits, run "git switch -c NAME" in a terminal.`
    : `The rebase of ${rebasing} is not finished. Run "git rebase --continue" or "git rebase --abort" in a terminal.`
}

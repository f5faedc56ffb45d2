import { useState } from 'react'

import type { BranchInfo } from '#shared/git.ts'

import { useAppSettingsKey } from '../../core/settings/index.ts'

export interface BranchSelectionState {
  selectedBranch: BranchInfo | undefined
  setSelectedBranch: (branch: BranchInfo | undefined) => void
  createBranchAndWorktree: boolean
  setCreateBranchAndWorktree: (isOn: boolean) => void
  /** False if the repository has no remote. */
  canPush: boolean
  pushBranch: boolean
  setPushBranch: (isOn: boolean) => void
}

interface BranchSelectionOptions {
  projectId: string | undefined
  defaultBranch: BranchInfo | undefined
  /** Without a commit, no branch can be created. */
  isUnborn: boolean
  mayHaveRemote: boolean
  currentBranch?: string | null
  forceNoWorktree?: boolean
}

/** The branch that a task starts from, and whether it gets its own branch and folder. */
export function useBranchSelection({
  projectId,
  defaultBranch,
  isUnborn,
  mayHaveRemote,
  currentBranch,
  forceNoWorktree = false,
}: BranchSelectionOptions): BranchSelectionState {
  const { value: localProject } = useAppSettingsKey('localProject')
  const [wantsWorktree, setWantsWorktree] = useState(true)
  const [pushOverride, setPushBranch] = useState<boolean>()
  /** Ignored after a change of the project. */
  const [chosen, setChosen] = useState<{ projectId: string; branch: BranchInfo }>()

  const createBranchAndWorktree = wantsWorktree && !isUnborn && !forceNoWorktree
  // Without a folder of its own, the task works on the current branch.
  const isOnCurrent = !createBranchAndWorktree && currentBranch
  return {
    selectedBranch: isOnCurrent
      ? { type: 'local', branch: currentBranch }
      : chosen?.projectId === projectId && chosen
        ? chosen.branch
        : defaultBranch,
    setSelectedBranch: branch => setChosen(projectId && branch ? { projectId, branch } : undefined),
    createBranchAndWorktree,
    setCreateBranchAndWorktree: isOn => !isUnborn && setWantsWorktree(isOn),
    canPush: mayHaveRemote,
    pushBranch: mayHaveRemote && !forceNoWorktree && (pushOverride ?? localProject?.pushOnCreate ?? true),
    setPushBranch,
  }
}

import { observer } from 'mobx-react-lite'

import { DEFAULT_REMOTE_NAME } from '#shared/git.ts'

import { getRepositoryStore } from '../../stores/app-state/index.ts'
import { BranchSelector, type BranchSelectorProps } from './branch-selector.tsx'

interface ProjectBranchSelectorProps extends Omit<BranchSelectorProps, 'branches' | 'onRefresh' | 'isRefreshing'> {
  projectId: string
}

/** Picks one of a project's local branches, or one on the project's remote. */
export const ProjectBranchSelector = observer(({ projectId, ...props }: ProjectBranchSelectorProps) => {
  const repository = getRepositoryStore(projectId)
  const remoteName = repository?.configuredRemote.name ?? DEFAULT_REMOTE_NAME
  return (
    <BranchSelector
      branches={(repository?.branches ?? []).filter(
        branch => branch.type === 'local' || branch.remote.name === remoteName,
      )}
      onRefresh={() => repository?.refresh()}
      isRefreshing={repository?.loading}
      {...props}
    />
  )
})

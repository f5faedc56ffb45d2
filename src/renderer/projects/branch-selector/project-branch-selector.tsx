import { observer } from 'mobx-react-lite'
import type { ComponentProps } from 'react'

import { getRepositoryStore } from '../../core/app-state/index.ts'
import { BranchSelector } from './branch-selector.tsx'

interface ProjectBranchSelectorProps extends Pick<
  ComponentProps<typeof BranchSelector>,
  'value' | 'onValueChange' | 'remoteOnly' | 'trigger'
> {
  projectId: string
}

/** Picks a branch of an open project, here or on the remote that the project works with. */
export const ProjectBranchSelector = observer(({ projectId, ...props }: ProjectBranchSelectorProps) => {
  const repository = getRepositoryStore(projectId)
  const remote = repository?.configuredRemote.name
  const branches = repository?.branches.filter(branch => branch.type === 'local' || branch.remote.name === remote) ?? []
  return (
    <BranchSelector
      branches={branches}
      onRefresh={() => repository?.refresh()}
      isRefreshing={repository?.loading}
      {...props}
    />
  )
})

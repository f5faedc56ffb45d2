/*
 * Shows the branch pickers and the directory pickers in two sections, fed by a fixed branch list
 * and by local React state. Each section owns its chosen values and hands them back to its pickers
 * as props, so neither section sees what is chosen in the other.
 */
import { useState } from 'react'

import type { BranchInfo } from '#shared/git.ts'

import { FieldBox } from '../../../src/renderer/core/ui/index.ts'
import { BranchSelector } from '../../../src/renderer/projects/branch-selector/branch-selector.tsx'
import { BranchDisplay } from '../../../src/renderer/projects/branch-selector/index.ts'
import {
  GithubAuthDisclaimer,
  LocalDirectorySelector,
  RemoteDirectorySelector,
  SshConnectionSelector,
} from '../../../src/renderer/projects/pickers/index.ts'
import { Section } from './section.tsx'

const origin = { name: 'origin', url: 'https://github.com/lantern-team/lantern.git' }
/**
 * Locals come first, then the remote branches fix-0 to fix-4999, then a remote main. The name main
 * occurs twice, once local and once on origin, so a name alone does not identify an entry; type
 * and remote tell the two apart.
 */
const BRANCHES: BranchInfo[] = [
  ...['feature-main', 'main', '_reserve-1', 'tolvan/offline-drafts'].map(branch => ({
    type: 'local' as const,
    branch,
  })),
  // As many as an old repository has.
  ...Array.from({ length: 5000 }, (_, index) => ({ type: 'remote' as const, branch: `fix-${index}`, remote: origin })),
  { type: 'remote', branch: 'main', remote: origin },
]

export function Branches() {
  const [branch, setBranch] = useState<BranchInfo>()
  const [isRefreshing, setRefreshing] = useState(false)
  return (
    <Section title="Branches">
      <BranchSelector
        aria-label="From branch"
        branches={BRANCHES}
        value={branch}
        onValueChange={setBranch}
        isRefreshing={isRefreshing}
        onRefresh={() => setRefreshing(true)}
      />
      <FieldBox>
        <BranchDisplay label="From Branch" branchName="main" />
      </FieldBox>
    </Section>
  )
}

export function Places() {
  const [connectionId, setConnectionId] = useState<string>()
  // The remote and the local directory selector share this path, so a folder chosen in one also
  // shows in the other.
  const [path, setPath] = useState('/srv')
  return (
    <Section title="Where a project lies">
      <SshConnectionSelector
        connectionId={connectionId}
        onConnectionIdChange={setConnectionId}
        onAddConnection={() => setConnectionId('new')}
        onEditConnection={() => {}}
      />
      <RemoteDirectorySelector aria-label="Remote folder" connectionId="host" value={path} onChange={setPath} />
      <LocalDirectorySelector aria-label="Folder" title="" message="" path={path} onPathChange={setPath} />
      <GithubAuthDisclaimer purpose="create a repository" />
    </Section>
  )
}

import { expect, test } from 'vitest'

import type { BranchInfo } from '#shared/git.ts'

import { resolveInitialBaseBranch } from './base-branch.ts'

test('a pull request targets the branch its task started from, or else the default branch', () => {
  const on = (branch: string): BranchInfo => ({ type: 'remote', branch, remote: { name: 'origin', url: '' } })
  const branches = [on('main'), on('develop'), on('team/x')]
  const baseOf = (name?: string) => resolveInitialBaseBranch(branches, name, on('main'))?.branch
  expect(['develop', 'origin/develop', ' team/x ', 'feature-x', '', undefined].map(baseOf)).toEqual([
    'develop',
    'develop',
    'team/x',
    'main',
    'main',
    'main',
  ])
})

import { expect, test } from 'vitest'

import type { BranchInfo } from '#shared/git.ts'

import { getBranchLabel, prioritizeExactBranchMatches } from './branch-options.ts'

const on = (name: string, branch: string): BranchInfo => ({ type: 'remote', branch, remote: { name, url: '' } })

test.each([
  ['', ['origin/dev-main', 'origin/main', 'fork/main']],
  [' MAIN ', ['origin/main', 'fork/main', 'origin/dev-main']],
  ['fork/main', ['fork/main', 'origin/dev-main', 'origin/main']],
])('a branch that is typed in full comes first: "%s"', (query, order) => {
  const branches = [on('origin', 'dev-main'), on('origin', 'main'), on('fork', 'main')]
  expect(prioritizeExactBranchMatches(branches, query).map(getBranchLabel)).toEqual(order)
})

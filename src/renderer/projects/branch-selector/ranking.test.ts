import { expect, test } from 'vitest'

import type { BranchInfo } from '#shared/git.ts'

import { findBranches, getBranchLabel } from './ranking.ts'

const local = (branch: string): BranchInfo => ({ type: 'local', branch })
const remote = (name: string, branch: string): BranchInfo => ({ type: 'remote', branch, remote: { name, url: '' } })

test.each([
  ['', [local('b'), local('a')], ['b', 'a']],
  [' MAIN ', [local('feature-main'), local('next'), local('main')], ['main', 'feature-main']],
  [
    'main',
    [remote('origin', 'dev-main'), remote('origin', 'main'), remote('fork', 'main')],
    ['origin/main', 'fork/main', 'origin/dev-main'],
  ],
  // A branch's name can be equal to the label of another one.
  ['fork/main', [remote('fork', 'main'), remote('origin', 'fork/main')], ['origin/fork/main', 'fork/main']],
])('typing "%s" lists the branch of that name first', (query, branches, found) => {
  expect(findBranches(branches, query).map(getBranchLabel)).toEqual(found)
})

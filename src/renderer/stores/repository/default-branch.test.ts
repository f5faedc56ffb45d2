import { expect, test } from 'vitest'

import type { BranchInfo, GitRemote } from '#shared/git.ts'

import { resolveDefaultBranch, type DefaultBranchPreference } from './default-branch.ts'

const remote = (name: string): GitRemote => ({ name, url: '' })
const [origin, fork] = [remote('origin'), remote('my/fork')]

/** "main" is a local branch, and "origin:main" a remote one. */
function parse(name: string): BranchInfo {
  const [at, branch] = name.split(':')
  return branch === undefined ? { type: 'local', branch: name } : { type: 'remote', branch, remote: remote(at!) }
}
const there = (branch: string): DefaultBranchPreference => ({ type: 'remote', branch, remote: origin })
const here = (branch: string): DefaultBranchPreference => ({ type: 'local', branch })

test.each<[what: string, expected: string | undefined, branches: string, options: object]>([
  ['what the person chose', 'develop', 'develop main origin:main', { preference: here('develop') }],
  [
    'the choice on the remote, where it is not here',
    'origin:develop',
    'main origin:develop',
    { preference: here('develop') },
  ],
  ['never a branch here for one of the remote', 'origin:main', 'develop origin:main', { preference: there('develop') }],
  ['what the remote says, with its "/"', 'origin:release/1', 'main 1 origin:1 origin:release/1', { said: 'release/1' }],
  ['only a branch of the remote for that', 'main', 'main x:main', { said: 'main', baseRef: 'origin/main' }],
  ['the base without its remote', 'release/1', 'main 1 release/1', { baseRef: ' origin/release/1 ' }],
  ['a base of a remote with a "/" in its name', 'a/b', 'b a/b', { baseRef: 'my/fork/a/b' }],
  ['a usual name, of which "main" comes first', 'origin:main', 'master origin:main', {}],
  ['nothing', undefined, 'feature', {}],
])('tasks start from %s', (_, expected, branches, { preference, said = '', baseRef }: any) => {
  const repository = {
    branches: branches.split(' ').map(parse),
    remotes: [origin, fork],
    configuredRemote: origin,
    gitDefaultBranch: said,
  }
  expect(resolveDefaultBranch(preference, repository, baseRef)).toEqual(expected && parse(expected))
})

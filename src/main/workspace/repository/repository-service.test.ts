import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, expect, test } from 'vitest'

import { openRepository, type RepositoryState } from '../../../../tests/support/repositories.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { forgetRemotes, GitService } from '../git/index.ts'
import { GitRepositoryService } from './repository-service.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-repository-'))
afterAll(() => rmSync(folder, { recursive: true }))

function open(state: RepositoryState, getRemote = () => Promise.resolve('upstream')) {
  const repository = openRepository(state, folder)
  const ctx = new LocalExecutionContext({ root: repository.path })
  const git = new GitService(ctx, ctx, new LocalFileSystem(repository.path))
  return { repository, service: new GitRepositoryService(git, { getRemote }) }
}

test('the chosen remote is used, or else the likeliest one', async () => {
  const { repository, service } = open('apart from its remote')
  expect(await service.getConfiguredRemote()).toBe('origin')
  repository.git('remote', 'add', 'upstream', '../colleague')
  repository.git('fetch', '-q', 'upstream')
  forgetRemotes()
  expect(await service.getRemoteState()).toEqual({ hasRemote: true, selectedRemoteUrl: '../colleague' })
  const remotes = [
    { name: 'origin', url: '../remote' },
    { name: 'upstream', url: '../colleague' },
  ]
  const [origin, upstream] = remotes
  const localBranches = [{ type: 'local', branch: 'main', remote: origin, divergence: { ahead: 2, behind: 1 } }]
  const remoteBranches = [
    { type: 'remote', branch: 'main', remote: origin },
    { type: 'remote', branch: 'main', remote: upstream },
  ]
  const head = { currentBranch: 'main', isUnborn: false }
  expect(await service.getLocalBranchesPayload()).toEqual({ localBranches, ...head })
  expect(await service.getRemoteBranchesPayload()).toEqual({ remoteBranches, remotes, gitDefaultBranch: 'main' })
  expect(await service.getBranchesPayload()).toEqual({
    branches: [...localBranches, ...remoteBranches],
    ...head,
    remotes,
    gitDefaultBranch: 'main',
  })
})

test('a new repository has a branch to show, but no remote', async () => {
  const { repository, service } = open('without commits', () => Promise.reject(new Error('unreadable')))
  expect(await service.getLocalBranchesPayload()).toEqual({ localBranches: [], currentBranch: 'main', isUnborn: true })
  expect(await service.getConfiguredRemote()).toBe('origin')
  expect(await service.getRemoteState()).toEqual({ hasRemote: false, selectedRemoteUrl: null })
  expect(await service.findPublishingRemote()).toBeUndefined()
  repository.git('remote', 'add', 'hub', '../hub')
  expect(await service.findPublishingRemote()).toBe('hub')
})

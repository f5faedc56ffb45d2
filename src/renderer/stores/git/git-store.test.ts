import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import type { FileChange, FullGitStatus } from '#shared/git.ts'

import { ProjectSettingsStore } from '../project-settings/index.ts'
import { RepositoryStore } from '../repository/index.ts'
import { GitStore } from './index.ts'

const change = (path: string, additions: number, status: FileChange['status'] = 'modified') => ({
  path,
  status,
  additions,
  deletions: 1,
})
const status: FullGitStatus = {
  staged: [change('both', 1, 'added')],
  unstaged: [change('both', 2), change('other', 4)],
  currentBranch: null,
  detachedHead: { commit: '1a2b3c4' },
  ownRepositories: [],
  totalAdded: 1,
  totalDeleted: 1,
}

const DONE = { success: true, data: { unsolved: [] } }

const answers: Record<string, () => Promise<unknown>> = {}
beforeEach(() => {
  for (const name of Object.keys(answers)) delete answers[name]
  answers['git.getFullStatus'] = () => Promise.resolve({ success: true, data: status })
  const invoke = (channel: string) => answers[channel]?.() ?? Promise.resolve(DONE)
  vi.stubGlobal('tolvan', { invoke, eventOn: () => () => {} })
})

async function openStore(): Promise<GitStore> {
  const repository = new RepositoryStore('p', new ProjectSettingsStore('p'), undefined, 'w')
  const git = new GitStore('p', 'w', repository)
  onTestFinished(() => [repository, git].forEach(store => store.dispose()))
  await git.fullStatus.load()
  return git
}

test('a file with staged and unstaged changes counts once', async () => {
  const git = await openStore()
  expect(git.fileChanges).toEqual([{ ...change('both', 3), deletions: 2 }, change('other', 4)])
  expect([git.totalLinesAdded, git.totalLinesDeleted]).toEqual([7, 3])
  void git.stageFiles(['both'])
  expect(git.headName).toBe('At 1a2b3c4')
  expect(git.stagedFileChanges).toEqual([{ ...change('both', 3, 'added'), deletions: 2 }])
  expect(git.unstagedFileChanges).toEqual([change('other', 4)])
})

test('a commit waits until git has staged everything that is shown as staged', async () => {
  const git = await openStore()
  const sent: string[] = []
  let finish = (_answer: unknown) => {}
  answers['git.stageFiles'] = () => {
    sent.push('stage')
    return new Promise(resolve => (finish = resolve))
  }
  answers['git.commit'] = async () => {
    sent.push('commit')
    return { success: true }
  }
  void git.stageFiles(['other'])
  const committed = git.commit('all')
  await new Promise(resolve => setTimeout(resolve))
  expect(sent).toEqual(['stage'])
  finish(DONE)
  await committed
  expect(sent).toEqual(['stage', 'commit'])
})

test('what is staged during a commit waits for its end, so that it is not committed too', async () => {
  const git = await openStore()
  const sent: string[] = []
  let finish = (_answer: unknown) => {}
  answers['git.commit'] = () => {
    sent.push('commit')
    return new Promise(resolve => (finish = resolve))
  }
  answers['git.stageFiles'] = async () => {
    sent.push('stage')
    return DONE
  }
  const committed = git.commit('both')
  const staged = git.stageFiles(['other'])
  await new Promise(resolve => setTimeout(resolve))
  expect(sent).toEqual(['commit'])
  finish({ success: true, data: { hash: 'c1' } })
  await committed
  expect(git.stagedFileChanges).toEqual([change('other', 4)])
  await staged
  expect(sent).toEqual(['commit', 'stage'])
})

test('what was committed during a push is pushed after it, unless the person cancels', async () => {
  const git = await openStore()
  const ends: ((answer: unknown) => void)[] = []
  answers['git.push'] = () => new Promise(resolve => ends.push(resolve))
  answers['git.cancelPush'] = async () => ends.at(-1)!({ success: false, error: { type: 'cancelled', message: 'no' } })
  const first = git.push()
  await vi.waitFor(() => expect(ends).toHaveLength(1))
  const second = git.push()
  ends[0]!(DONE)
  expect(await first).toMatchObject({ success: true })
  await vi.waitFor(() => expect(ends).toHaveLength(2))
  const third = git.push()
  expect(git.isPushing).toBe(true)
  git.cancelPush()
  const cancelled = { error: { type: 'cancelled' } }
  expect(await Promise.all([second, third])).toMatchObject([cancelled, cancelled])
  expect(git.isPushing).toBe(false)
  void git.push()
  await vi.waitFor(() => expect(ends).toHaveLength(3))
})

test('a pull runs once, however often and wherever somebody asks for it', async () => {
  const git = await openStore()
  const ends: ((answer: unknown) => void)[] = []
  answers['git.pull'] = () => new Promise(resolve => ends.push(resolve))
  const pulls = [git.pull(), git.pull()]
  expect([git.isPulling, git.isFetching, ends.length]).toEqual([true, false, 1])
  ends[0]!(DONE)
  expect(await Promise.all(pulls)).toMatchObject([{ success: true }, { success: true }])
  expect(git.isPulling).toBe(false)
})

test('whose commit has changed a file is known, also while a hook runs after the commit', async () => {
  const git = await openStore()
  const changes = [change('both', 1)]
  answers['git.getChangedFiles'] = () => Promise.resolve({ success: true, data: { changes } })
  let finish = (_answer: unknown) => {}
  answers['git.commit'] = () => new Promise(resolve => (finish = resolve))
  const committed = git.commit('mine')
  const after = { ...status, staged: [], unstaged: [], headCommit: 'c1' }
  answers['git.getFullStatus'] = () => Promise.resolve({ success: true, data: after })
  const reading = git.fullStatus.load()
  await new Promise(resolve => setTimeout(resolve))
  expect(git.headCommit).toBeUndefined()
  finish({ success: true, data: { hash: 'c1' } })
  await Promise.all([committed, reading])
  expect(git.headCommit).toBe('c1')
  const isOthers = (path: string, hash: string) => git.isChangedByOthers(path, 'c0', hash)
  expect(await Promise.all([isOthers('both', 'c1'), isOthers('both', 'c2'), isOthers('other', 'c2')])).toEqual([
    false,
    true,
    false,
  ])
})

test('what was staged while the status was being read is known after catching up', async () => {
  const git = await openStore()
  const ends: ((answer: unknown) => void)[] = []
  answers['git.getFullStatus'] = () => new Promise(resolve => ends.push(resolve))
  void git.fullStatus.load()
  await vi.waitFor(() => expect(ends).toHaveLength(1))
  const isKnown = git.catchUp()
  ends[0]!({ success: true, data: { ...status, staged: [] } })
  await vi.waitFor(() => expect(ends).toHaveLength(2))
  ends[1]!({ success: true, data: status })
  await isKnown
  expect(git.stagedFileChanges).toEqual(status.staged)
})

test('a failed request changes nothing', async () => {
  const git = await openStore()
  answers['git.revertFiles'] = () => Promise.reject(new Error('no line'))
  const discarded = git.discardFiles(['both'])
  expect(git.unstagedFileChanges).toEqual([change('other', 4)])
  await expect(discarded).rejects.toThrow('no line')
  expect(git.fullStatus.data).toBe(status)

  // The status can't be read either.
  const failure = { success: false, error: { type: 'git_error', message: 'no line' } }
  answers['git.stageFiles'] = answers['git.getFullStatus'] = () => Promise.resolve(failure)
  await Promise.all([git.stageFiles(['both']), git.stageFiles(['other'])])
  await vi.waitFor(() => expect(git.error).toBe('no line'))
  expect(git.fullStatus.data).toBe(status)
  expect(await git.publishBranch()).toMatchObject({ error: { message: 'No branch is checked out.' } })
})

test('when the status cannot be read, the last one stays and the error is set', async () => {
  const git = await openStore()
  const error = { type: 'git_error', message: 'The index is damaged.' }
  answers['git.getFullStatus'] = () => Promise.resolve({ success: false, error })
  await git.fullStatus.load()
  expect([git.error, git.hasData]).toEqual([error.message, true])
})

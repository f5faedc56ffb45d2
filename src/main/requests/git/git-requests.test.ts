import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, onTestFinished, test, vi, type Mock } from 'vitest'

import { gitRefChangedChannel, gitWorkspaceChangedChannel, type GitRefChange } from '#shared/events.ts'
import type { FileChange } from '#shared/git.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { openRepository, TestRepository } from '../../../../tests/support/repositories.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { events } from '../../core/events/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { gitWatcherRegistry } from '../../workspace/git-watcher/index.ts'
import { projectController, projectManager } from '../../workspace/projects/index.ts'
import { taskManager } from '../../workspace/tasks/index.ts'
import { openFolder, workspaceRegistry, type TaskWorkspace } from '../../workspace/workspaces/index.ts'
import { gitController, repositoryController } from './index.ts'

let folder: string
let capture: Mock<typeof telemetryService.capture>

beforeEach(freshDatabase)
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-git-requests-'))
  vi.stubEnv('HOME', folder)
  capture = vi.spyOn(telemetryService, 'capture')
})
afterEach(async () => {
  await projectManager.dispose()
  await workspaceRegistry.releaseAllForProject('p', 'terminate')
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

/** Makes a task live in the repository. */
async function occupy({ path }: TestRepository): Promise<void> {
  vi.spyOn(taskManager, 'getActiveTaskIds').mockReturnValue(['other', 't'])
  vi.spyOn(taskManager, 'getWorkspaceId').mockImplementation(taskId => (taskId === 't' ? 'w' : 'elsewhere'))
  const workspace = { id: 'w', path, ...openFolder({ kind: 'local' }, path) } as unknown as TaskWorkspace
  const end = async () => workspace.git.dispose()
  await workspaceRegistry.acquire('w', 'p', async () => ({ workspace, start() {}, end }))
}

test('requests for a working copy without a live task fail', async () => {
  for (const handler of Object.values(gitController) as ((...args: unknown[]) => Promise<unknown>)[]) {
    expect(await handler('p', 'gone', 'x', 'y')).toEqual({
      success: false,
      error: { type: 'not_found', message: 'The task is not live.' },
    })
  }
  expect(capture).not.toHaveBeenCalled()
})

test('files are staged, unstaged and discarded, one, some or all', async () => {
  const repository = TestRepository.create(join(folder, 'repository'))
  repository.commit('first', { a: '1\n', b: '1\n', c: '1\n' })
  repository.write({ a: '2\n', b: '2\n', c: '2\n' })
  await occupy(repository)
  const steps: [
    method: keyof typeof gitController,
    paths: string | string[] | undefined,
    left: string,
    found: object,
  ][] = [
    ['stageFile', 'a', 'M  a, M b, M c', { count: 1, scope: 'single' }],
    ['stageFiles', ['a', 'b'], 'M  a,M  b, M c', { count: 2, scope: 'multiple' }],
    ['stageFiles', [], 'M  a,M  b, M c', { count: 0, scope: 'multiple' }],
    ['stageAllFiles', undefined, 'M  a,M  b,M  c', { count: 1, scope: 'all' }],
    ['unstageFile', 'a', ' M a,M  b,M  c', { count: 1, scope: 'single' }],
    ['unstageFiles', ['b'], ' M a, M b,M  c', { count: 1, scope: 'single' }],
    ['unstageAllFiles', undefined, ' M a, M b, M c', { count: 1, scope: 'all' }],
    ['revertFile', 'a', ' M b, M c', { count: 1, scope: 'single' }],
    ['revertFiles', ['b'], ' M c', { count: 1, scope: 'single' }],
    ['revertAllFiles', undefined, '', { count: 1, scope: 'all' }],
  ]
  for (const [method, paths, left, found] of steps) {
    const handler = gitController[method] as (...args: unknown[]) => Promise<unknown>
    expect(await handler('p', 'w', paths)).toMatchObject({ success: true })
    expect(repository.git('status', '--short').split('\n').join()).toBe(left)
    const event = { stage: 'vcs_files_staged', unstage: 'vcs_files_unstaged', revert: 'vcs_files_discarded' }
    const name = event[/^[a-z]+/.exec(method)![0] as keyof typeof event]
    expect(capture).toHaveBeenLastCalledWith(name, { ...found, project_id: 'p', task_id: 't' })
  }
})

test('a new folder with too many files is one entry, which is only staged by itself', async () => {
  const repository = TestRepository.create(join(folder, 'repository'))
  repository.commit('first', { a: '1\n' })
  repository.write({ a: '2\n', 'app/b': 'new\n' })
  mkdirSync(join(repository.path, 'app/libraries'))
  for (let i = 0; i < 10_000; i++) writeFileSync(join(repository.path, `app/libraries/${i}`), '')
  await occupy(repository)
  const nameOf = ({ path, fileCount = 1 }: FileChange) => `${path} ${fileCount}`
  const read = async () => {
    const answers = [await gitController.getStagedChanges('p', 'w'), await gitController.getUnstagedChanges('p', 'w')]
    return answers.map(answer => answer.success && answer.data.changes.map(nameOf))
  }
  expect(await read()).toEqual([[], ['a 1', 'app/b 1', 'app/libraries/ 10000']])
  expect(await gitController.stageAllFiles('p', 'w')).toEqual({ success: true, data: { unsolved: [] } })
  expect(repository.git('diff', '--cached', '--name-only')).toBe('a\napp/b')
  await gitController.stageFiles('p', 'w', ['app/libraries/'])
  expect(await read()).toEqual([['a 1', 'app/b 1', 'app/libraries/ 10000'], []])
  await gitController.unstageFiles('p', 'w', ['app/'])
  await gitController.revertFiles('p', 'w', ['app/libraries/'])
  expect(await read()).toEqual([['a 1'], ['app/b 1']])
})

test('commits are pushed and pulled, and a refusal gives its reason', async () => {
  // The clone has commits that its remote lacks, and lacks one that the remote has.
  const repository = openRepository('apart from its remote', folder)
  await occupy(repository)
  const event = (name: string, properties: object) =>
    expect(capture).toHaveBeenLastCalledWith(name, { ...properties, project_id: 'p', task_id: 't' })

  expect(await gitController.commit('p', 'w', ' ')).toMatchObject({ error: { type: 'empty_message' } })
  expect(await gitController.push('p', 'w')).toMatchObject({ error: { type: 'rejected' } })
  event('vcs_push', { success: false, error_type: 'rejected' })
  repository.git('config', 'pull.rebase', 'false')
  repository.write({ 'theirs.txt': 'mine\n' })
  repository.commit('mine')
  const conflict = { type: 'conflict', conflictedFiles: ['theirs.txt'] }
  expect(await gitController.pull('p', 'w')).toMatchObject({ error: conflict })
  event('vcs_pull', { success: false, error_type: 'conflict', conflicts: true })

  expect(await gitController.resetToCommit('p', 'w', 'nothing')).toMatchObject({ error: { type: 'error' } })
  // Neither the command nor the name of an error's class says anything to the person.
  expectLogged(/gitCtrl.getCommitFiles failed/)
  expect(await gitController.getCommitFiles('p', 'w', 'nothing')).toMatchObject({
    error: { type: 'git_error', message: expect.stringMatching(/^(?!.*(Error:|Command failed|fatal:)).*nothing/s) },
  })
  expect(await gitController.resetToCommit('p', 'w', 'origin/main')).toMatchObject({ success: true })
  expect(await gitController.push('p', 'w')).toMatchObject({ success: true })
  event('vcs_push', { success: true })
  expect(await gitController.getLog('p', 'w', 1, undefined, undefined, 'origin')).toMatchObject({
    data: { commits: [{ subject: 'theirs', isPushed: true }], aheadCount: 0 },
  })
  expect(await gitController.getFileAtRef('p', 'w', 'gone', 'HEAD')).toEqual({ success: true, data: { content: null } })
})

test('reading the status of a folder that is not watched reports what git did there', async () => {
  const repository = TestRepository.create(join(folder, 'repository'))
  repository.commit('first', { a: '1\n' })
  const remote = TestRepository.create(join(folder, 'remote'), '--bare')
  repository.git('remote', 'add', 'origin', remote.path)
  await occupy(repository)
  onTestFinished(gitWatcherRegistry.on('ref:changed', change => events.emit(gitRefChangedChannel, change)))
  onTestFinished(gitWatcherRegistry.on('workspace:changed', change => events.emit(gitWorkspaceChangedChannel, change)))
  const emit = vi.spyOn(events, 'emit')
  const heard = async () => {
    emit.mockClear()
    await gitController.getFullStatus('p', 'w')
    return emit.mock.calls.map(([, data]) => {
      const { kind, changedRefs = [] } = data as GitRefChange
      return [kind, ...changedRefs.map(ref => ref.kind === 'branch' && ref.branch.branch)].join(' ')
    })
  }
  expect(await heard()).toEqual([])
  repository.write({ a: '2\n' })
  expect(await heard()).toEqual([])
  repository.git('add', '-A')
  expect(await heard()).toEqual(['index'])
  // The number of changed lines is the same as before.
  repository.write({ a: '3\n' })
  repository.git('add', '-A')
  expect(await heard()).toEqual(['index'])
  repository.commit('second')
  expect(await heard()).toEqual(['index', 'head', 'local-refs main'])
  repository.git('push', '-q', '-u', 'origin', 'main')
  expect(await heard()).toEqual(['remote-refs main'])
  repository.git('checkout', '-q', '-b', 'other')
  expect(await heard()).toEqual(['head', 'local-refs'])
})

test('a project’s repository serves its branches, also those of pull requests', async () => {
  const repository = openRepository('apart from its remote', folder)
  await projectController.createLocalProject({ id: 'p', name: 'Project', path: repository.path })
  const emit = vi.spyOn(events, 'emit')
  const { renameBranch, fetchPrForReview, addRemote, checkAddress, fetch } = repositoryController

  repository.git('branch', 'old')
  expect(await renameBranch('p', 'old', 'main')).toMatchObject({ error: { type: 'already_exists', name: 'main' } })
  expect(await renameBranch('p', 'old', 'new')).toMatchObject({ data: { remotePushed: false } })
  expect(await addRemote('p', 'origin', 'x')).toMatchObject({ error: { type: 'git_error' } })
  const [reached, lost] = await Promise.all(
    [repository.beside('remote').path, `${folder}/nowhere`].map(url => checkAddress('p', url)),
  )
  expect(reached).toMatchObject({ success: true })
  expect(lost).toMatchObject({ error: { type: 'git_error', message: expect.stringContaining('nowhere') } })
  const pullRequest = () => fetchPrForReview('p', 7, 'theirs', '', false)
  expect(await pullRequest()).toMatchObject({ error: { type: 'not_found', prNumber: 7 } })
  repository.beside('remote').git('update-ref', 'refs/pull/7/head', 'main')
  repository.beside('remote').git('branch', 'theirs', 'main')
  expect(await pullRequest()).toMatchObject({ data: { localBranch: 'theirs' } })
  const { localBranches } = await repositoryController.getLocalBranches('p', 'gone')
  expect(localBranches.map(({ branch }) => branch)).toEqual(['main', 'new', 'theirs'])

  expect(await fetch('p')).toMatchObject({ success: true })
  expect(emit).not.toHaveBeenCalled()
  expect(await fetch('p', 'w')).toMatchObject({ success: true })
  expect(emit.mock.calls).toEqual([
    [{ name: 'git:ref-changed' }, { projectId: 'p', workspaceId: 'w', kind: 'remote-refs' }],
  ])
})

test('a project that is not open has no repository', async () => {
  const { getBranches, getRemotes, fetch, addRemote, checkAddress } = repositoryController
  for (const read of [getBranches, getRemotes]) await expect(read('gone')).rejects.toThrow('The project is not open.')
  for (const change of [fetch('gone'), addRemote('gone', 'x', 'y'), checkAddress('gone', 'y')]) {
    expect(await change).toEqual({ success: false, error: { type: 'not_found', message: 'The project is not open.' } })
  }
})

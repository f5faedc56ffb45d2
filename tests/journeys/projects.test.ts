import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { TestRepository } from '../support/repositories.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'

const folder = mkdtempSync(join(tmpdir(), 'tolvan-project-journey-'))
let tolvan: Tolvan

beforeAll(async () => {
  tolvan = await launchTolvan()
})
afterAll(async () => {
  await tolvan?.close()
  rmSync(folder, { recursive: true, maxRetries: 5 })
})

test('a project follows what is done to its repository elsewhere, outlives a restart and can be removed', async () => {
  const remote = TestRepository.create(join(folder, 'remote'))
  remote.commit('first', { 'a.txt': 'a\n' })
  const repository = TestRepository.clone(remote.path, join(folder, `$(touch x) 'a" b`))
  const { id } = await tolvan.invoke('projects.createLocalProject', { name: 'Shop', path: repository.path })
  const told = (kind: string, branch: string) =>
    tolvan.nextEvent('git:ref-changed', {
      where: event => event.kind === kind && event.changedRefs?.some((ref: any) => ref.branch.branch === branch),
    })

  repository.git('branch', 'by-hand')
  await told('local-refs', 'by-hand')
  const fetch = () => tolvan.invoke('repository.fetch', id)
  // This may be the fetch that began when the project opened.
  await fetch()
  remote.git('branch', 'by-colleague')
  expect(await fetch()).toMatchObject({ success: true })
  await told('remote-refs', 'by-colleague')

  await tolvan.invoke('projects.updateProjectMeta', id, { name: 'Bakery' })
  await tolvan.restart()
  expect(await tolvan.invoke('search.commandPalette', { query: 'bak' })).toMatchObject([{ kind: 'project', id }])
  expect(await tolvan.invoke('projects.openProject', id)).toMatchObject({ success: true })
  const { localBranches } = await tolvan.invoke('repository.getLocalBranches', id)
  expect(localBranches.map((item: any) => item.branch)).toEqual(['by-hand', 'main'])

  await tolvan.invoke('projects.deleteProject', id)
  expect(await tolvan.invoke('projects.getProjects')).toEqual([])
  await expect(tolvan.invoke('repository.getRemotes', id)).rejects.toThrow('The project is not open.')
})

test('a task shows what its agent, a terminal or another program does in its folder', async () => {
  const repository = TestRepository.create(join(folder, 'tasks'))
  repository.commit('first', { 'a.txt': 'a\n' })
  const { id: projectId } = await tolvan.invoke('projects.createLocalProject', { name: 'Tasks', path: repository.path })
  const sourceBranch = { type: 'local', branch: 'main' }
  const strategy = { kind: 'new-branch', taskBranch: 'change', pushBranch: false }
  const task = { id: 'task', projectId, name: 'Change', sourceBranch, strategy }
  expect(await tolvan.invoke('tasks.createTask', task)).toMatchObject({ success: true })
  const { path, workspaceId } = await tolvan.invoke('tasks.provisionTask', 'task')
  const told = (event: string, kind?: string) =>
    tolvan.nextEvent(event, { where: data => data.workspaceId === workspaceId && data.kind === kind })
  const status = async () => (await tolvan.invoke('git.getFullStatus', projectId, workspaceId)).data

  await tolvan.invoke('fs.watchSetPaths', projectId, workspaceId, [''], 'test')
  const worktree = new TestRepository(path)
  worktree.write({ 'a.txt': 'b\n' })
  await told('fs:watch-event')
  expect(await status()).toMatchObject({ staged: [], unstaged: [{ path: 'a.txt', status: 'modified' }] })
  worktree.git('add', '-A')
  await told('git:workspace-changed', 'index')
  expect(await status()).toMatchObject({ staged: [{ path: 'a.txt' }], unstaged: [] })
  worktree.git('commit', '-q', '-m', 'second')
  await told('git:workspace-changed', 'head')
  expect(await status()).toMatchObject({ staged: [], unstaged: [] })
  expect(await tolvan.invoke('git.getLatestCommit', projectId, workspaceId)).toMatchObject({
    data: { commit: { subject: 'second' } },
  })

  await tolvan.invoke('projects.deleteProject', projectId)
  expect(await tolvan.invoke('git.getStatus', projectId, workspaceId)).toMatchObject({ error: { type: 'not_found' } })
  // The person's commits stay.
  expect(repository.git('log', '--branches', '--format=%s')).toContain('second')
})

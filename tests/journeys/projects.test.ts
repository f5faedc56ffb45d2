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
  rmSync(folder, { recursive: true })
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
  remote.git('branch', 'by-colleague')
  expect(await tolvan.invoke('repository.fetch', id)).toMatchObject({ success: true })
  await told('remote-refs', 'by-colleague')

  await tolvan.invoke('projects.updateProjectMeta', id, { name: 'Bakery' })
  await tolvan.restart()
  expect(await tolvan.invoke('search.commandPalette', { query: 'bak' })).toMatchObject([{ kind: 'project', id }])
  expect(await tolvan.invoke('projects.openProject', id)).toMatchObject({ success: true })
  const { localBranches } = await tolvan.invoke('repository.getLocalBranches', id)
  expect(localBranches.map((item: any) => item.branch)).toEqual(['by-hand', 'main'])

  await tolvan.invoke('projects.deleteProject', id)
  expect(await tolvan.invoke('projects.getProjects')).toEqual([])
  await expect(tolvan.invoke('repository.getRemotes', id)).rejects.toThrow('Project not found')
})

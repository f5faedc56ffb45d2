import { mkdtempSync, realpathSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test, vi } from 'vitest'

import type { Project } from '#shared/projects.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { type Mirror, openMirror } from '../../../../tests/support/mirror.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { makeProject, open, prepareHome, removeHome, storeTask } from '../../../../tests/support/tasks.ts'
import { PATIENCE_MS } from '../../../../tests/support/wait-for.ts'
import { all, db } from '../../core/db/index.ts'
import { gitWatcherRegistry } from '../../workspace/git-watcher/index.ts'
import { forgetRemotes } from '../../workspace/git/index.ts'
import { projectController, projectManager } from '../../workspace/projects/index.ts'
import { taskManager, updateTask } from '../../workspace/tasks/index.ts'
import { githubConnectionService } from '../github/index.ts'
import { prSyncScheduler } from './index.ts'
import { prQueryService } from './query-service.ts'
import { prSyncEngine } from './sync-engine.ts'

const APP = 'https://github.com/acme/app'

let root: string
let mirror: Mirror

beforeEach(async () => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-scheduler-')))
  mirror = await openMirror()
  for (const [name, value] of Object.entries(prepareHome(root))) vi.stubEnv(name, value)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  gitWatcherRegistry.initialize()
  prSyncScheduler.initialize()
  return async () => {
    await projectManager.dispose()
    gitWatcherRegistry.dispose()
    await mirror.close()
    vi.useRealTimers()
    removeHome(root)
  }
})

function addProject(name: string, remotes: Record<string, string>): { project: Project; repository: TestRepository } {
  const project = makeProject(root, name)
  const repository = new TestRepository(project.path)
  // Git must not connect to the remote.
  repository.git('config', 'core.sshCommand', 'false')
  for (const [remote, url] of Object.entries(remotes)) repository.git('remote', 'add', remote, url)
  return { project, repository }
}

const remotes = () => all(db.selectFrom('project_remotes').select(['remote_name', 'remote_url']).orderBy('remote_name'))
const repositories = () =>
  all(db.selectFrom('pull_requests').select('repository_url').distinct().orderBy('repository_url')).map(
    row => row.repository_url,
  )

test('the remotes of an open project are followed, as they are at each time', async () => {
  expectLogged(/PrSyncScheduler: failed to sync project remotes/)
  mirror.app.add()
  const elsewhere = 'git@example.com:acme/App.git'
  const { project, repository } = addProject('app', { origin: 'git@github.com:Acme/App.git', elsewhere })
  await open(project)
  expect(await mirror.told()).toContain('full done 1')
  const stored = [
    { remote_name: 'elsewhere', remote_url: elsewhere },
    { remote_name: 'origin', remote_url: APP },
  ]
  expect(remotes()).toEqual(stored)

  vi.advanceTimersByTime(300_000)
  expect(await mirror.told()).toContain('incremental done 1')

  // Git cannot list the remotes now, so the stored ones are kept.
  renameSync(join(project.path, '.git'), join(root, 'away'))
  forgetRemotes()
  await prSyncScheduler.onRemoteChanged(project.id)
  expect(await mirror.told()).toContain('incremental done 1')
  expect(remotes()).toEqual(stored)
  renameSync(join(root, 'away'), join(project.path, '.git'))

  // A stranger's fork, which was added to open their pull request.
  repository.git('config', 'remote.eve.tolvan-added', 'true')
  repository.git('config', 'remote.eve.url', 'https://github.com/eve/app')
  repository.git('remote', 'remove', 'origin')
  forgetRemotes()
  await vi.waitFor(() => expect(remotes()).toEqual([stored[0]]))
  await projectManager.closeProject(project.id)
  expect(vi.getTimerCount()).toBe(0)
})

test('nobody waits for a new connection, or for the pull request of a branch that was just pushed', async () => {
  const { project, repository } = addProject('app', { origin: APP })
  await open(project)
  await mirror.told()
  await githubConnectionService.storeToken(mirror.github.addUser('eve'))
  expect(await mirror.told()).toContain('incremental done 0')

  storeTask(project.id, 'topic')
  updateTask('topic', { checked_out_branch: 'named-by-agent' })
  for (const branch of ['topic', 'named-by-agent'])
    repository.git('update-ref', `refs/remotes/origin/${branch}`, 'HEAD')
  mirror.app.add({ headRefName: 'named-by-agent' })
  await vi.waitFor(async () => expect(await mirror.told()).toContain('incremental done 1'), PATIENCE_MS)

  const shown = () => prQueryService.listPullRequests(project.id).map(request => request.mergeStateStatus)
  expect(shown()).toEqual(['CLEAN'])
  // The new commits can be in conflict with the base branch.
  repository.commit('second')
  repository.git('update-ref', 'refs/remotes/origin/named-by-agent', 'HEAD')
  await vi.waitFor(() => expect(shown()).toEqual(['UNKNOWN']), PATIENCE_MS)
})

test("a task's pull request is read again when the task becomes live", async () => {
  mirror.app.add({ headRefName: 'topic' })
  mirror.app.add({ headRefName: 'main', headRepository: { url: 'https://github.com/eve/app' } })
  const { project } = addProject('app', { origin: APP })
  await open(project)
  await mirror.told()
  const goLive = (branch: string, pullRequest?: number) => {
    const { id: taskId } = storeTask(project.id, branch, { pullRequest })
    taskManager.hooks._emit('task:provisioned', { projectId: project.id, taskId, workspaceId: 'w' })
  }
  for (const branch of ['other', 'main', 'topic']) goLive(branch)
  expect(await mirror.told()).toEqual(['single done 1'])
  goLive('main-2', 2)
  expect(await mirror.told()).toEqual(['single done 1'])
  expect(mirror.asked('getPullRequestByNumber')).toBe(2)
})

test('a sync goes on until the last open project of its repository is closed', async () => {
  mirror.app.add()
  const projects = [addProject('one', { origin: APP }).project, addProject('two', { origin: APP }).project]
  for (const project of projects) await open(project)
  await vi.waitFor(() => expect(remotes()).toHaveLength(2))
  const cancel = vi.spyOn(prSyncEngine, 'cancel')
  await projectManager.closeProject(projects[0]!.id)
  expect(cancel).not.toHaveBeenCalled()
  await projectManager.closeProject(projects[1]!.id)
  expect(cancel).toHaveBeenCalledWith(APP)
})

test('the pull requests of a repository are deleted with its last project', async () => {
  mirror.app.add()
  const projects = [addProject('one', { origin: APP }).project, addProject('two', { origin: APP }).project]
  for (const project of projects) await open(project)
  await vi.waitFor(() => expect([remotes().length, repositories()]).toEqual([2, [APP]]))
  await projectController.deleteProject(projects[0]!.id)
  expect(repositories()).toEqual([APP])
  await projectController.deleteProject(projects[1]!.id)
  expect(repositories()).toEqual([])
  expect(all(db.selectFrom('kv').select('key').where('key', 'like', 'pr:%'))).toEqual([])
})

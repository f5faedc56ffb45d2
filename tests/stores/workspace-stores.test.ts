import { mkdtempSync, readdirSync, realpathSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'

import { autorun, observable, runInAction } from 'mobx'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import { fsWatchEventChannel } from '#shared/events.ts'
import type { Project } from '#shared/projects.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { ptySessionRegistry } from '../../src/main/agents/pty/index.ts'
import { freshDatabase } from '../../src/main/core/db/testing.ts'
import { events } from '../../src/main/core/events/index.ts'
import { appSettingsService } from '../../src/main/core/settings/index.ts'
import { taskController, terminalsController } from '../../src/main/requests/tasks/index.ts'
import { gitWatcherRegistry } from '../../src/main/workspace/git-watcher/index.ts'
import { projectManager } from '../../src/main/workspace/projects/index.ts'
import { navigation } from '../../src/renderer/core/navigation/index.ts'
import { toastManager } from '../../src/renderer/core/toast/toast.ts'
import { buildVisibleRows } from '../../src/renderer/stores/files/index.ts'
import { ProjectSettingsStore } from '../../src/renderer/stores/project-settings/index.ts'
import { workspaceRegistry } from '../../src/renderer/stores/workspaces/index.ts'
import { allowLogged } from '../support/logs.ts'
import { createRandom } from '../support/random.ts'
import { TestRepository } from '../support/repositories.ts'
import { startSshd } from '../support/sshd.ts'
import { makeProject, open, prepareHome, removeHome, saveConnection, storeTask } from '../support/tasks.ts'
import { connectWindow } from '../support/window-in-process.ts'

const APP = 'https://github.com/acme/app'
const openPr = {
  url: `${APP}/pull/7`,
  repositoryUrl: APP,
  headRepositoryUrl: APP,
  baseRefName: 'main',
  identifier: '#7',
  status: 'open',
  createdAt: '2026-01-01T00:00:00Z',
} as PullRequest

let root: string
let project: Project
let repository: TestRepository
let release: () => void
/** The toasts that were shown. */
let told: unknown[][]

connectWindow()
gitWatcherRegistry.initialize()

beforeEach(async () => {
  const close = freshDatabase()
  root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-workspace-stores-')))
  for (const [name, value] of Object.entries(prepareHome(root))) vi.stubEnv(name, value)
  // The cached setting contains the home folder of an earlier test.
  appSettingsService.reset('localProject')
  told = []
  vi.spyOn(toastManager, 'add').mockImplementation(({ title, description }) => {
    told.push([title, description])
    return ''
  })
  project = makeProject(root, 'app', { scripts: { run: 'sleep 60' } })
  repository = new TestRepository(project.path)
  return async () => {
    release()
    await projectManager.dispose()
    vi.restoreAllMocks()
    vi.unstubAllEnvs()
    close()
    removeHome(root)
  }
})

function addRemote(): TestRepository {
  const remote = TestRepository.create(join(root, 'projects/remote'), '--bare')
  repository.git('remote', 'add', 'origin', remote.path)
  repository.git('push', '-q', 'origin', 'main')
  return remote
}

/** Opens a live task as the window does, and shows it on screen. Also returns its folder. */
async function openTask(id: string) {
  await open(project)
  storeTask(project.id, id)
  const { workspaceId, path, sshConnectionId } = await taskController.provisionTask(id)
  const task = observable({ data: { id, name: id, prs: [] as PullRequest[] } })
  const settingsStore = new ProjectSettingsStore(project.id)
  const workspace = workspaceRegistry.acquire(project.id, workspaceId, task, {
    settingsStore,
    baseRef: 'main',
    sshConnectionId,
  })
  navigation.navigate('task', { projectId: project.id, taskId: id })
  workspaceRegistry.activate(project.id, workspaceId)
  release = () => workspaceRegistry.release(project.id, workspaceId, task)
  return { task, workspace, workspaceId, folder: new TestRepository(path) }
}

test('the commits ahead of and behind the remote are counted, whoever commits, fetches and pushes', async () => {
  const remote = addRemote()
  repository.git('push', '-q', 'origin', 'main:fix')
  repository.git('branch', 'fix')
  const { workspace, folder } = await openTask('fix')
  const { git } = workspace
  const counts = (ahead: number, behind: number) =>
    vi.waitFor(() => expect([git.aheadCount, git.behindCount]).toEqual([ahead, behind]))
  const stop = autorun(() => [git.aheadCount, git.behindCount])
  await vi.waitFor(() => expect(git.branchName).toBe('fix'))
  folder.git('branch', '-q', '-u', 'origin/fix')
  folder.commit('work', { 'b.txt': 'b\n' })
  await counts(1, 0)

  const colleague = TestRepository.clone(remote.path, join(root, 'projects/colleague'), '-b', 'fix')
  colleague.commit('more')
  colleague.git('push', '-q')
  expect(await git.fetchRemote()).toMatchObject({ success: true })
  await counts(1, 1)
  folder.git('config', 'pull.rebase', 'true')
  await git.pull()
  await counts(1, 0)
  await git.push()
  await counts(0, 0)
  await git.resetToCommit('HEAD~2')
  await counts(0, 2)
  stop()
})

test('changes are shown before git has answered, and a refusal restores them and gives the reason', async () => {
  const { workspace, folder } = await openTask('fix')
  const { git } = workspace
  const lists = () => [git.unstagedFileChanges, git.stagedFileChanges].map(list => list.map(({ path }) => path).join())
  const soon = (...expected: string[]) => vi.waitFor(() => expect(lists()).toEqual(expected))
  folder.write({ 'a.txt': 'b\n', '.gitignore': 'x\n' })
  await soon('a.txt,.gitignore', '')

  const request = git.stageFiles(['a.txt'])
  expect(lists()).toEqual(['.gitignore', 'a.txt'])
  expect(git).toMatchObject({ totalLinesAdded: 2, totalLinesDeleted: 1 })
  await request
  // No older state may appear in between.
  const seen = new Set<string>()
  const stop = autorun(() => seen.add(lists().join(' | ')))
  await git.unstageAllFiles()
  await git.stageAllFiles()
  await vi.waitFor(() => expect([git.isLoading, ...lists()]).toEqual([false, '', '.gitignore,a.txt']))
  stop()
  expect([...seen]).toEqual(['.gitignore | a.txt', 'a.txt,.gitignore | ', ' | .gitignore,a.txt'])

  repository.hook('pre-commit', 'echo "Not on a Friday" >&2; exit 1')
  expect(await git.commit('done')).toMatchObject({ success: false, error: { type: 'hook_failed' } })
  expect(told).toEqual([['Failed to commit changes', expect.stringContaining('Not on a Friday')]])
})

test('a renamed file is unstaged under both its names', async () => {
  const { workspace, folder } = await openTask('fix')
  const { git } = workspace
  folder.git('mv', 'a.txt', 'b.txt')
  await vi.waitFor(() => expect(git.stagedFileChanges).toMatchObject([{ path: 'b.txt', oldPath: 'a.txt' }]))
  await git.unstageFiles(['b.txt'])
  expect(folder.git('diff', '--cached', '--name-only')).toBe('')
})

/** Everything in a folder, as the file tree shows it. */
function listed(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .map(entry => `${join(relative(folder, entry.parentPath), entry.name)}${entry.isDirectory() ? '/' : ''}`)
    .filter(path => !path.split('/').some(name => ['.git', 'node_modules'].includes(name)))
    .toSorted()
}

test('the file tree always matches the disk', async () => {
  const random = createRandom(Number(process.env.SEED ?? 1))
  const pick = <T>(list: readonly T[]) => list[Math.floor(random() * list.length)]!
  const { workspace, folder } = await openTask('fix')
  const { files } = workspace
  const shown = () =>
    buildVisibleRows(files.nodes, files.childIndex, new Set(files.nodes.keys()))
      .map(({ path, type }) => (type === 'file' ? path : `${path}/`))
      .toSorted()
  const names = ['a', 'b', 'c', 'node_modules']
  for (let round = 0; round < 12; round++) {
    for (let step = 0; step < 10; step++) {
      const depth = 1 + Math.floor(random() * 4)
      const path = join(folder.path, ...Array.from({ length: depth }, () => pick(names)))
      const other = join(folder.path, pick(names), pick(names))
      try {
        const action = random()
        if (action < 0.5) folder.write({ [relative(folder.path, join(path, pick(names)))]: 'x' })
        else if (action < 0.75) rmSync(path, { recursive: true })
        else renameSync(path, other)
      } catch {
        // The file does not exist, or something is in the way.
      }
      if (random() < 0.2) await new Promise(resolve => setTimeout(resolve, random() * 300))
    }
    await vi.waitFor(() => expect(shown()).toEqual(listed(folder.path)))
  }
})

test('a folder named like the output of tools is shown and followed if git tracks files in it', async () => {
  repository.commit('tools', { 'build/tool.sh': 'true', 'src/out/a.txt': 'a' })
  const { workspace, folder } = await openTask('fix')
  folder.write({ 'src/build/made.js': '', 'build/node_modules/x.js': '', 'target/made': '' })
  const { files } = workspace
  files.startWatching()
  await vi.waitFor(() => expect(files.nodes.has('src/out/a.txt')).toBe(true))
  await vi.waitFor(() => expect(files.nodes.has('build/tool.sh')).toBe(true))
  const names = [...files.nodes.keys()].filter(path => /build|out|target/.test(path)).toSorted()
  expect(names).toEqual(['build', 'build/tool.sh', 'src/out', 'src/out/a.txt'])

  folder.write({ 'build/new.sh': '', 'src/build/more.js': '' })
  await vi.waitFor(() => expect(files.nodes.has('build/new.sh')).toBe(true))
  expect(files.nodes.has('src/build')).toBe(false)
  folder.write({ 'build/tool.sh': 'false' })
  const changed = () => workspace.git.fileChanges.map(({ path }) => path)
  await vi.waitFor(() => expect(changed()).toContain('build/tool.sh'))

  // An agent can decide at any time that such a folder belongs to the work.
  expect(files.nodes.has('target')).toBe(false)
  folder.commit('target')
  await vi.waitFor(() => expect(files.nodes.has('target/made')).toBe(true))
  folder.write({ 'target/made': 'changed' })
  await vi.waitFor(() => expect(changed()).toContain('target/made'))
  files.addOwnFolders(['dist'])
  folder.write({ 'dist/mine': '', 'src/dist/output': '' })
  await vi.waitFor(() => expect(files.nodes.has('dist/mine')).toBe(true))
  folder.write({ 'dist/later': '' })
  await vi.waitFor(() => expect(files.nodes.has('dist/later')).toBe(true))
  expect(files.nodes.has('src/dist')).toBe(false)
})

test('a pull request’s files are shown as soon as its commits and its base are here, and no branch is made of it', async () => {
  // Until the commits have been fetched.
  allowLogged(/gitCtrl.getChangedFiles failed/)
  // Hides the error that the commits are not known yet.
  const remote = addRemote()
  const colleague = TestRepository.clone(remote.path, join(root, 'projects/colleague'))
  const { workspace, task } = await openTask('fix')
  // The base branch gets commits from which the pull request starts. Compared with the local base, it would seem to
  // contain them.
  colleague.commit('others', { 'b.txt': 'b\n', 'c.txt': 'c\n', 'd.txt': 'd\n' })
  colleague.git('push', '-q')
  colleague.commit('proposed', { 'a.txt': 'new\n' })
  colleague.git('push', '-q', 'origin', 'HEAD:refs/heads/topic', 'HEAD:refs/pull/7/head')
  const pr = { ...openPr, headRefOid: colleague.head, headRefName: 'topic', changedFiles: 1 }
  runInAction(() => task.data.prs.push(pr))
  const { currentPr } = workspace.pr
  expect(currentPr?.url).toBe(pr.url)

  const files = () => workspace.pr.getFiles(workspace.pr.currentPr!)
  const first = files()
  const change = { path: 'a.txt', status: 'modified', additions: 1, deletions: 1 }
  await vi.waitFor(() => expect(files().data).toEqual([change]))
  expect(repository.git('branch', '--list', 'topic')).toBe('')

  colleague.commit('more', { 'e.txt': 'e\n' })
  colleague.git('push', '-q', 'origin', 'HEAD:refs/pull/7/head')
  runInAction(() => Object.assign(task.data.prs[0]!, { headRefOid: colleague.head, changedFiles: 2 }))
  expect(files()).not.toBe(first)
  await vi.waitFor(() => expect(files().data).toHaveLength(2))
})

test('the scripts of a workspace have their terminals and show which of them run, whoever started them', async () => {
  const settings = (scripts: object) => {
    const customScripts = [{ name: 'lint', command: 'true' }]
    repository.commit('scripts', { '.tolvan.json': JSON.stringify({ scripts, customScripts }) })
  }
  settings({ setup: 'cat', run: 'cat', teardown: '' })
  const { workspace, workspaceId, folder } = await openTask('fix')
  const { lifecycleScripts: scripts } = workspace
  const shown = observable.box<string[]>([])
  const stop = autorun(() => shown.set(scripts.tabs.map(({ data, isRunning }) => `${data.label} ${isRunning}`)))
  const soon = (...expected: string[]) => vi.waitFor(() => expect(shown.get()).toEqual(expected))
  await soon('Setup true', 'Run false', 'lint false')
  expect(scripts.activeTab?.data.type).toBe('setup')

  const place = { projectId: project.id, workspaceId }
  const [setup, run] = scripts.tabs
  const request = terminalsController.runLifecycleScript({ ...place, type: 'run' })
  run!.markRunning(request)
  await request
  await soon('Setup true', 'Run true', 'lint false')
  // Ctrl+C leaves the shell open, and Ctrl+D ends it.
  ptySessionRegistry.get(setup!.session.sessionId)!.write('\x03')
  ptySessionRegistry.get(run!.session.sessionId)!.write('\x04')
  await soon('Setup false', 'Run false', 'lint false')

  scripts.setActiveTab(run!.data.id)
  folder.write({ '.tolvan.json': JSON.stringify({ scripts: { setup: 'true', run: 'cat' } }) })
  workspaceRegistry.reloadLifecycleScripts(project.id)
  await vi.waitFor(() => expect(scripts.tabs[0]!.data.command).toBe('true'))
  expect(scripts.activeTab).toBe(run)

  // A running script stays until it has ended, even if it is no longer in the settings.
  const again = terminalsController.runLifecycleScript({ ...place, type: 'run' })
  run!.markRunning(again)
  await again
  folder.write({ '.tolvan.json': JSON.stringify({ scripts: { setup: 'true' } }) })
  await scripts.reload()
  await soon('Setup false', 'lint false', 'Run true')
  expect(scripts.activeTab).toBe(run)
  ptySessionRegistry.get(run!.session.sessionId)!.write('\x04')
  await soon('Setup false', 'lint false')
  expect(scripts.activeTab?.data.type).toBe('setup')
  stop()
})

test('on an SSH host, edits show while the task is on screen, and new files in folders that are open', async () => {
  const sshd = await startSshd()
  onTestFinished(() => sshd.close())
  project = makeProject(root, 'remote', {}, saveConnection(sshd))
  new TestRepository(project.path).commit('more', { 'in/old.ts': '' })
  const { workspace, workspaceId, folder } = await openTask('fix')
  const { git, files } = workspace
  await vi.waitFor(() => expect(git.hasData).toBe(true))
  folder.write({ 'a.txt': 'b\n' })
  await vi.waitFor(() => expect(git.unstagedFileChanges).toMatchObject([{ path: 'a.txt' }]))

  await vi.waitFor(() => expect(files.nodes.has('in')).toBe(true))
  files.setOpenedFolders(['in'])
  folder.write({ 'in/new/file.ts': '' })
  await vi.waitFor(() => expect(files.nodes.has('in/new/file.ts')).toBe(true))

  // What the person has made is shown before the folder is listed the next time.
  folder.write({ 'in/mine.ts': '' })
  files.refresh('in/mine.ts')
  await vi.waitFor(() => expect(files.pendingPaths.size).toBe(0))
  expect(files.nodes.has('in/mine.ts')).toBe(true)

  // A closed folder is only listed again after a watcher has missed changes.
  folder.write({ 'in/new/later.ts': '' })
  const missed = { type: 'missed', entryType: 'directory', path: '' } as const
  events.emit(fsWatchEventChannel, { projectId: project.id, workspaceId, events: [missed] })
  await vi.waitFor(() => expect(files.nodes.has('in/new/later.ts')).toBe(true))
})

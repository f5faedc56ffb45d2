import { once } from 'node:events'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs'
import { createServer, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'

import type { Project } from '#shared/projects.ts'

import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { all, db, first, run } from '../../core/db/index.ts'
import { freshDatabase } from '../../core/db/testing.ts'
import { viewStateService } from '../../core/view-state/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { SshProjectSettingsProvider } from '../project-config/index.ts'
import { projectController as projects, projectEvents, projectManager } from './index.ts'

let folder: string
let repository: TestRepository
let sshd: Sshd

beforeAll(async () => {
  sshd = await startSshd()
  // Worktrees and the keys of hosts are stored in the home folder.
  vi.stubEnv('HOME', sshd.home)
  // Git's messages must be recognised in any language.
  vi.stubEnv('LANGUAGE', 'de')
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await sshd.close()
})
beforeEach(freshDatabase)
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-projects-'))
  // If any code ran the path as a command, it would create a file "x".
  repository = TestRepository.create(join(folder, `$(touch x) 'a" b`))
  repository.commit('first', { 'src/a.txt': 'a\n' })
})
afterEach(async () => {
  await projectManager.dispose()
  await sshConnectionManager.disconnectAll()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

function saveConnection(id: string, port = sshd.port): void {
  const { host, username, keyFile } = sshd
  const login = { host, port, username, auth_type: 'key', private_key_path: keyFile, use_agent: 0 } as const
  run(db.insertInto('ssh_connections').values({ id, name: id, ...login }))
}

test('a folder in a repository becomes an open project that starts from the remote’s main branch', async () => {
  const clone = TestRepository.clone(repository.path, join(folder, 'clone'))
  clone.git('checkout', '-q', '-b', 'develop')
  const created = vi.fn()
  const off = projectEvents.on('project:created', created)
  const project = await projects.createLocalProject({ id: 'p', name: 'Clone', path: clone.path })
  off()
  expect(project).toMatchObject({ type: 'local', id: 'p', name: 'Clone', path: clone.path, baseRef: 'origin/main' })
  expect(created).toHaveBeenCalledExactlyOnceWith(project)
  expect(projects.getProjectBootstrapStatus('p')).toEqual({ status: 'ready' })

  const { path } = await projects.createLocalProject({ name: 'Odd', path: join(repository.path, 'src') })
  expect(path).toBe(repository.path)
  expect(projects.getLocalProjectByPath(path)?.name).toBe('Odd')
  expect(readdirSync(folder).toSorted()).toEqual([`$(touch x) 'a" b`, 'clone'])
  // A folder of a known project is that project.
  expect(await projects.createLocalProject({ name: 'Again', path: join(path, 'src') })).toMatchObject({ name: 'Odd' })
})

test('a repository that git refuses is not taken for a plain folder, and git says why', async () => {
  repository.write({ '.git/config': '[core' })
  const why = expect.stringContaining('bad config line')
  const { path } = repository
  expect(await projects.getLocalProjectPathStatus(path)).toEqual({ isDirectory: true, isGitRepo: false, problem: why })
  await expect(projects.createLocalProject({ name: 'Refused', path, initGitRepository: true })).rejects.toMatchObject({
    message: why,
  })
})

test('a bare repository is recognised, and gets no other one inside', async () => {
  const { path } = TestRepository.create(join(folder, 'shared.git'), '--bare')
  const before = readdirSync(path)
  for (const place of [path, join(path, 'refs'), join(repository.path, '.git')]) {
    const problem = expect.stringContaining('bare repository') as string
    expect(await projects.getLocalProjectPathStatus(place)).toEqual({ isDirectory: true, isGitRepo: false, problem })
    await expect(projects.createLocalProject({ name: 'Shared', path: place, initGitRepository: true })).rejects.toThrow(
      'bare repository',
    )
  }
  expect(readdirSync(path)).toEqual(before)
})

test.each(['this machine', 'an SSH host'])(
  'a moved project on %s keeps its tasks, wherever their worktrees are',
  async machine => {
    const isLocal = machine === 'this machine'
    const pool = join(folder, 'outside')
    const from = repository.path
    const inside = join(from, 'work trees')
    // The settings keep the whole path.
    repository.write({ '.tolvan.json': JSON.stringify({ worktreeDirectory: inside, shellSetup: inside }, null, 2) })
    if (!isLocal) saveConnection('box')
    const { id } = await (isLocal
      ? projects.createLocalProject({ name: 'App', path: from })
      : projects.createSshProject({ name: 'App', path: from, connectionId: 'box' }))
    const places = {
      near: join(inside, 'near'),
      far: join(pool, 'far'),
      taken: join(pool, 'taken'),
      gone: join(pool, 'gone'),
    }
    for (const [name, path] of Object.entries(places)) {
      repository.git('worktree', 'add', '-q', '-b', name, path)
      const task = { id: name, project_id: id, name, status: 'todo', task_branch: name, former_folder: path }
      run(db.insertInto('tasks').values(task))
      run(db.insertInto('task_folders').values({ task_id: name, folder: path }))
    }
    await vi.waitFor(() => expect(first(db.selectFrom('projects').select('known_commit'))?.known_commit).toBeTruthy())
    await projectManager.closeProject(id)
    for (const name of ['taken', 'gone'] as const) rmSync(places[name], { recursive: true })
    const other = TestRepository.create(join(folder, 'other'))
    other.commit('of another repository')
    other.git('worktree', 'add', '-q', '-b', 'taken', places.taken)

    if (!isLocal) expectLogged(/SSH connection failed/, /error during project initialization/)
    const to = join(folder, "moved 'to'")
    renameSync(from, to)
    expect(await projects.openProject(id)).toMatchObject({ error: { type: 'path-not-found' } })
    await expect(projects.relocateProject(id, other.path)).rejects.toThrow(
      'This is another repository than that of "App"',
    )
    await expect(projects.relocateProject(id, pool)).rejects.toThrow('There is no git repository in this folder')
    expect(await projects.relocateProject(id, join(to, 'src'))).toMatchObject({ id, path: to })

    const moved = new TestRepository(to)
    const near = join(to, 'work trees/near')
    for (const path of [near, places.far]) expect(new TestRepository(path).git('log', '--format=%s')).toBe('first')
    expect(moved.git('worktree', 'list')).toContain(near)
    expect(new TestRepository(places.taken).git('log', '--format=%s')).toBe('of another repository')
    const folders = all(db.selectFrom('task_folders').selectAll())
    expect(Object.fromEntries(folders.map(row => [row.task_id, row.folder]))).toEqual({ ...places, near })
    const formerFolders = all(db.selectFrom('tasks').select(['id', 'former_folder']))
    expect(Object.fromEntries(formerFolders.map(row => [row.id, row.former_folder]))).toEqual({ ...places, near })
    expect(JSON.parse(moved.read('.tolvan.json'))).toEqual({
      worktreeDirectory: join(to, 'work trees'),
      shellSetup: inside,
    })

    expect(await projects.openProject(id)).toEqual({ success: true })
    expect(existsSync(from)).toBe(false)
    await expect(projects.relocateProject(id, other.path)).rejects.toThrow(`The project is still at ${to}`)
  },
)

test('a folder without a repository gets one only when asked', async () => {
  const path = join(folder, 'new')
  const status = () => projects.getLocalProjectPathStatus(path)
  expect(await status()).toEqual({ isDirectory: false, isGitRepo: false })
  await expect(projects.createLocalProject({ name: 'New', path })).rejects.toThrow('Invalid directory')
  mkdirSync(path)
  expect(await status()).toEqual({ isDirectory: true, isGitRepo: false })
  await expect(projects.createLocalProject({ name: 'New', path })).rejects.toThrow(
    'Directory is not a git repository. Enable "Initialize git repository" to continue.',
  )
  const { baseRef } = await projects.createLocalProject({ name: 'New', path, initGitRepository: true })
  expect(baseRef).toBe(new TestRepository(path).git('symbolic-ref', '--short', 'HEAD'))
  expect(await status()).toEqual({ isDirectory: true, isGitRepo: true, rootPath: path })
})

test('a project reports a missing folder, and opens when the folder is back', async () => {
  const { id } = await projects.createLocalProject({ name: 'Project', path: repository.path })
  await projectManager.closeProject(id)
  await expect(projects.getProjectSettings(id)).rejects.toThrow(`Project ${id} not found`)
  renameSync(repository.path, `${repository.path}-moved`)
  expect(await projects.openProject(id)).toMatchObject({ error: { type: 'path-not-found', path: repository.path } })
  renameSync(`${repository.path}-moved`, repository.path)
  expect(await projects.openProject(id)).toMatchObject({ success: true })
  const settings = await projects.getProjectSettings(id)
  expect(await projects.updateProjectSettings(id, { ...settings, tmux: true })).toMatchObject({ success: true })
  expect(await projects.getProjectSettings(id)).toMatchObject({ tmux: true })
  expect(await projects.openProject('gone')).toMatchObject({ error: { message: 'The project is no longer there.' } })
})

test('a project whose repository is gone or refused says so without git’s commands', async () => {
  expectLogged(/ProjectManager: error during project initialization/)
  const { id } = await projects.createLocalProject({ name: 'Project', path: repository.path })
  const reopen = async () => {
    await projectManager.closeProject(id)
    return projects.openProject(id)
  }
  repository.write({ '.git/config': '[core' })
  expect(await reopen()).toMatchObject({ error: { message: expect.stringMatching(/^bad config line/) } })
  renameSync(join(repository.path, '.git'), join(repository.path, 'moved'))
  expect(await reopen()).toMatchObject({ error: { message: expect.stringMatching(/^The git repository .* is gone/) } })
})

test('a project on a host opens without a place for new worktrees, and else says what is wrong', async () => {
  expectLogged(
    /The folder for new worktrees cannot be made/,
    /createSshProvider/,
    /ProjectManager: error during project initialization/,
  )
  allowLogged(/GitFetchService: fetch threw unexpectedly/)
  saveConnection('host')
  repository.write({ '.tolvan': 'in the way of the folder' })
  const { id } = await projects.createSshProject({ name: 'Far', path: repository.path, connectionId: 'host' })
  expect(projects.getProjectBootstrapStatus(id)).toEqual({ status: 'ready' })

  await projectManager.closeProject(id)
  const reading = vi.spyOn(SshProjectSettingsProvider.prototype, 'getWorktreeDirectory')
  reading.mockRejectedValue(new Error('The disk is broken.'))
  expect(await projects.openProject(id)).toMatchObject({ error: { type: 'error', message: 'The disk is broken.' } })
  renameSync(join(repository.path, '.git'), join(folder, 'git'))
  const gone = { type: 'error', message: expect.stringContaining('The git repository of this project is gone') }
  expect(await projects.openProject(id)).toMatchObject({ error: gone })
  // Only then does the project open by itself as soon as the host answers again.
  vi.spyOn(sshConnectionManager, 'getConnectionState').mockReturnValueOnce('silent')
  expect(await projects.openProject(id)).toMatchObject({ error: { type: 'ssh-disconnected', connectionId: 'host' } })
})

test('nobody else can read the worktrees of a private project on a host, wherever they are', async () => {
  saveConnection('host')
  chmodSync(repository.path, 0o700)
  const directory = join(folder, 'worktrees')
  repository.write({ '.tolvan.json': JSON.stringify({ worktreeDirectory: directory }) })
  const { id } = await projects.createSshProject({ name: 'Far', path: repository.path, connectionId: 'host' })
  const main = { type: 'local', branch: 'main' } as const
  const made = await projectManager.getProject(id)!.worktreeService.checkoutBranchWorktree(main, 'fix')
  expect(made).toEqual({ success: true, data: join(directory, 'Far/fix') })
  expect(statSync(join(directory, 'Far')).mode & 0o777).toBe(0o700)
})

test('a project’s name, picture and tags can change', async () => {
  const { id } = await projects.createLocalProject({ name: 'Old', path: repository.path })
  const updated = vi.fn()
  const off = projectEvents.on('project:updated', updated)
  projects.updateProjectMeta(id, { name: 'New', description: 'text', logo: 'data:image/png;base64,AA==' })
  expect(updated).toHaveBeenCalledWith(expect.objectContaining({ id, name: 'New' }))
  off()
  projects.updateProjectMeta(id, { name: 'New', description: null })
  expect(projects.getProjects()).toMatchObject([{ description: null, logo: 'data:image/png;base64,AA==' }])
  expect(projects.updateProjectMeta('gone', { name: 'x' })).toMatchObject({ error: { type: 'project-not-found' } })

  for (const tag of ['web', 'api', 'web']) projects.addProjectTag(id, tag)
  expect(projects.getProjectMeta(id)).toEqual({ name: 'New', description: null, tags: ['api', 'web'] })
  projects.removeProjectTag(id, 'api')
  expect([projects.getAllTags(), projects.getAllProjectTags()]).toEqual([['web'], { [id]: ['web'] }])
})

test('a deleted project leaves its folder and nothing else', async () => {
  const { id } = await projects.createLocalProject({ name: 'Project', path: repository.path })
  run(db.insertInto('tasks').values({ id: 't', project_id: id, name: 'Task', status: 'todo', is_pinned: 0 }))
  for (const key of [`project:${id}`, 'task:t', 'sidebar']) viewStateService.save(key, {})
  const seen: string[] = []
  const countRows = () => all(db.selectFrom('projects').select('id')).length
  const offs = [
    projectEvents.on('project:deleting', async () => {
      await Promise.resolve()
      seen.push(`deleting ${countRows()}`)
    }),
    projectEvents.on('project:deleted', () => void seen.push(`deleted ${countRows()}`)),
  ]
  await projects.deleteProject(id)
  for (const off of offs) off()
  expect(seen).toEqual(['deleting 1', 'deleted 0'])
  expect(all(db.selectFrom('tasks').selectAll())).toEqual([])
  const kept = all(db.selectFrom('kv').select('key').orderBy('key')).map(({ key }) => key)
  expect(kept).toEqual(['fts_version', 'view-state:sidebar'])
  expect(projectManager.getProject(id)).toBeUndefined()
  expect(existsSync(join(repository.path, '.git'))).toBe(true)
})

test('a project that is being deleted is not listed any more, and can be added anew', async () => {
  const { path } = repository
  const { id } = await projects.createLocalProject({ name: 'Old', path })
  const other = TestRepository.create(join(folder, 'other'))
  let listed: Project[] | undefined
  let adding: Promise<Project> | undefined
  const off = projectEvents.on('project:deleting', async () => {
    listed = projects.getProjects()
    adding = projects.createLocalProject({ name: 'New', path })
    // Takes longer than it takes to find the old project.
    await projects.createLocalProject({ name: 'Other', path: other.path })
  })
  await projects.deleteProject(id)
  off()
  expect(listed).toEqual([])
  expect(await adding).toMatchObject({ name: 'New', path })
  expect(projects.getProjects().map(({ name }) => name)).toContain('New')
})

test('a project on an SSH host moves to another connection', async () => {
  expectLogged(/createSshProvider/, /ProjectManager: error during project initialization/)
  // The project may be closed while its first fetch runs.
  allowLogged(/GitFetchService: fetch threw unexpectedly/)
  for (const id of ['one', 'two']) saveConnection(id)
  const { path } = repository
  expect(await projects.getSshProjectPathStatus(path, 'one')).toMatchObject({ isGitRepo: true, rootPath: path })
  expect(await projects.getSshProjectPathStatus(path, 'gone')).toEqual({ isDirectory: false, isGitRepo: false })
  const { id } = await projects.createSshProject({ name: 'Far', path, connectionId: 'one' })
  expect(projects.getSshProjectByPath(path, 'one')).toMatchObject({ type: 'ssh', id, baseRef: 'main' })
  expect(projectManager.getProject(id)?.defaultWorkspaceType).toMatchObject({ connectionId: 'one' })
  expect(await projects.createSshProject({ name: 'Same', path, connectionId: 'one' })).toMatchObject({ id })
  // Other machines often have the same folders.
  const here = await projects.createLocalProject({ name: 'Here', path })
  const there = await projects.createSshProject({ name: 'There', path, connectionId: 'two' })
  expect(projects.getLocalProjectByPath(path)).toMatchObject({ id: here.id })
  await expect(projects.updateProjectConnection(id, 'two')).rejects.toThrow('already the project "There"')
  for (const other of [here, there]) await projects.deleteProject(other.id)

  await projects.updateProjectConnection(id, 'two')
  expect(projectManager.getProject(id)).toBeUndefined()
  expect(await projects.openProject(id)).toMatchObject({ success: true })
  expect(projectManager.getProject(id)?.defaultWorkspaceType).toMatchObject({ connectionId: 'two' })

  await projectManager.closeProject(id)
  renameSync(path, `${path}-moved`)
  expect(await projects.openProject(id)).toMatchObject({ error: { type: 'path-not-found', path } })
  expect(existsSync(path)).toBe(false)
  run(db.deleteFrom('ssh_connections').where('id', '=', 'two'))
  expect(await projects.openProject(id)).toMatchObject({ error: { type: 'ssh-disconnected', connectionId: null } })
  await expect(projects.updateProjectConnection(id, 'two')).rejects.toThrow('This connection has been deleted.')
  await expect(projects.updateProjectConnection('gone', 'one')).rejects.toThrow('Project gone not found')
})

test('hosts that never answer do not delay anything else, and their projects can be deleted', async () => {
  expectLogged(
    /ProjectManager: error during project initialization/,
    /SshConnectionManager: disconnect called for unknown\/inactive connection/,
    /createSshProvider/,
  )
  const deadHost = createServer().listen(0, '127.0.0.1')
  await once(deadHost, 'listening')
  saveConnection('dead', (deadHost.address() as AddressInfo).port)
  const values = { name: 'Dead', workspace_provider: 'ssh', ssh_connection_id: 'dead' } as const
  for (const id of ['d1', 'd2']) run(db.insertInto('projects').values({ ...values, id, path: `/${id}` }))
  const { id } = await projects.createLocalProject({ name: 'Project', path: repository.path })
  await projectManager.closeProject(id)

  const dead = ['d1', 'd2'].map(deadId => projects.openProject(deadId))
  expect(await projects.openProject(id)).toMatchObject({ success: true })
  expect(projects.getProjectBootstrapStatus('d1')).toEqual({ status: 'bootstrapping' })
  for (const deadId of ['d1', 'd2']) await projects.deleteProject(deadId)
  for (const answer of dead) expect(await answer).toMatchObject({ error: { type: 'ssh-disconnected' } })
  expect(projects.getProjects()).toHaveLength(1)
  deadHost.close()
})

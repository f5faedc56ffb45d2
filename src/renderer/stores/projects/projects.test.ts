import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { SshProject } from '#shared/projects.ts'
import { err, ok } from '#shared/result.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { navigation, navigationHistory } from '../../core/navigation/index.ts'
import { testProject, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess, type TestMainProcess } from '../../core/rpc/testing.ts'
import { ProjectManagerStore, projectViewKind, unmountedMountErrorMessage } from './index.ts'

const onHost = (id: string, connectionId: string): SshProject => ({ ...testProject(id), type: 'ssh', connectionId })
const AWAY = err({ type: 'ssh-disconnected', connectionId: 'host', message: 'The host is away' } as const)
const LOCAL = { type: 'local' } as const
const TELEMETRY_OFF = {
  enabled: false,
  envDisabled: true,
  userOptOut: false,
  hasKeyAndHost: false,
  session_id: null,
  instance_id: null,
}

let main: TestMainProcess
let manager: ProjectManagerStore

beforeEach(() => {
  main = connectMainProcess({
    'projects.getProjects': () => [testProject('a'), onHost('h', 'host')],
    'projects.openProject': () => ok(),
    'projects.createLocalProject': ({ id = 'new', path }) => testProject(id, { path }),
    'projects.createSshProject': ({ id = 'new', connectionId }) => onHost(id, connectionId),
    'tasks.getTasks': () => [],
    'tasks.getLiveTasks': () => [],
    'telemetry.getStatus': () => ({ status: TELEMETRY_OFF }),
    'github.cloneRepository': () => ({ success: true }),
    'github.createRepository': () => ({
      success: true,
      repoUrl: 'url',
      nameWithOwner: 'acme/new',
      defaultBranch: 'main',
    }),
    'github.initializeProject': () => ({ success: true }),
  })
  manager = new ProjectManagerStore()
  navigation.navigate('home')
})
afterEach(async () => {
  main.answers['projects.deleteProject'] = () => {}
  await Promise.all([...manager.projects.keys()].map(id => manager.deleteProject(id)))
})

const kind = (id: string) => projectViewKind(manager.projects.get(id))
const becomes = (id: string, expected: string) => vi.waitFor(() => expect(kind(id)).toBe(expected))
const added = () =>
  vi.waitFor(() => {
    const events = main.asked('telemetry.capture').map(([event]) => event)
    const additions = events.filter(({ event }) => event === 'project_added')
    expect(additions).not.toEqual([])
    return additions.map(({ properties }) => properties)
  })

test('the list does not wait for a host, and its projects open when it is connected again', async () => {
  main.answers['projects.openProject'] = id => (id === 'h' ? AWAY : ok())
  const { release } = main.hold('projects.openProject')
  await manager.load()
  expect([kind('a'), kind('h')]).toEqual(['bootstrapping', 'bootstrapping'])
  navigation.navigate('project', { projectId: 'a' })
  release()
  await becomes('a', 'ready')
  await becomes('h', 'ssh_disconnected')
  expect(unmountedMountErrorMessage(manager.projects.get('h'))).toBe('The host is away')
  main.answers['projects.openProject'] = () => ok()
  for (const [type, connectionId] of [
    ['connecting', 'host'],
    ['connected', 'other'],
  ]) {
    main.tell('ssh:connection-event', { type, connectionId })
  }
  expect(kind('h')).toBe('ssh_disconnected')
  main.tell('ssh:connection-event', { type: 'reconnected', connectionId: 'host' })
  await becomes('h', 'ready')
  await Promise.all([manager.mountProject('a'), manager.mountProject('gone')])
  expect(main.asked('projects.openProject')).toEqual([['a'], ['h'], ['h']])
  navigation.navigate('project', { projectId: 'h' })
  expect(main.asked('projects.hurryProject')).toEqual([['a']])
})

test.each(['github.cloneRepository', 'projects.createLocalProject'] as const)(
  'a project that is removed during %s does not come back, and git ends',
  async step => {
    main.answers['projects.deleteProject'] = () => {}
    main.answers['github.cancelClone'] = () => {}
    const isCloning = step === 'github.cloneRepository'
    const { release } = main.hold(step)
    const adding = manager.createProject(LOCAL, { mode: 'clone', name: 'c', path: '/new', repositoryUrl: 'url' }, 'c')
    await vi.waitFor(() => expect(main.asked(step)).toHaveLength(1))
    manager.removeUnregisteredProject('c')
    release()
    await adding
    expect(manager.projects.has('c')).toBe(false)
    expect(main.asked('github.cancelClone')).toEqual(isCloning ? [['/new/c', undefined]] : [])
    expect(main.asked('projects.createLocalProject')).toHaveLength(isCloning ? 0 : 1)
    expect(main.asked('projects.deleteProject')).toEqual(isCloning ? [] : [['c']])
  },
)

test('a folder inside a known project opens that project', async () => {
  await manager.load()
  main.answers['projects.createLocalProject'] = () => testProject('a')
  navigation.navigate('project', { projectId: 'new' })
  expect(await manager.createProject(LOCAL, { mode: 'pick', name: 'src', path: '/link/src' }, 'new')).toBe('a')
  expect([[...manager.projects.keys()], navigation.place.projectId]).toEqual([['a', 'h'], 'a'])
})

test('adding a folder of a known project takes nothing away from it, whatever is cancelled', async () => {
  await manager.load()
  await becomes('a', 'ready')
  await becomes('h', 'ready')
  const before = [...manager.projects.values()].map(({ mountedProject }) => mountedProject)
  const pick = { mode: 'pick', name: 'x' } as const
  // The dialog has found out to which project the folder belongs.
  expect(await manager.createProject(LOCAL, { ...pick, path: '/work/a/packages' }, 'a')).toBe('a')
  const host = { type: 'ssh', connectionId: 'host' } as const
  expect(await manager.createProject(host, { ...pick, path: '/work/h/' })).toBe('h')
  for (const id of ['a', 'h']) manager.removeUnregisteredProject(id)
  expect([...manager.projects.values()].map(({ mountedProject }) => mountedProject)).toEqual(before)
  expect(main.asked('projects.createLocalProject').concat(main.asked('projects.createSshProject'))).toEqual([])
})

test('a folder that is added again right after "Cancel" stays', async () => {
  const stored = new Map<string, string>()
  main.answers['projects.createLocalProject'] = ({ id = '', path }) => {
    stored.set(path, stored.get(path) ?? id)
    return testProject(stored.get(path)!, { path })
  }
  main.answers['projects.deleteProject'] = id => {
    for (const [path, each] of stored) if (each === id) stored.delete(path)
  }
  const { release } = main.hold('projects.createLocalProject')
  const pick = { mode: 'pick', name: 'mono', path: '/work/mono' } as const
  const cancelled = manager.createProject(LOCAL, pick, 'first')
  await vi.waitFor(() => expect(main.asked('projects.createLocalProject')).toHaveLength(1))
  manager.removeUnregisteredProject('first')
  const adding = manager.createProject(LOCAL, pick, 'second')
  release()
  await Promise.all([cancelled, adding])
  expect([...stored]).toEqual([['/work/mono', 'second']])
  await becomes('second', 'ready')
})

test('a failed load of the list is retried', async () => {
  const answer = main.answers['projects.getProjects']!
  main.answers['projects.getProjects'] = () => Promise.reject(new Error('locked'))
  await expect(manager.load()).rejects.toThrow('locked')
  main.answers['projects.getProjects'] = answer
  await manager.load()
  await manager.load()
  expect([...manager.projects.keys()]).toEqual(['a', 'h'])
})

test('tasks are listed before their project is open, and provisioned with it', async () => {
  main.answers['tasks.getTasks'] = () => ['a', 'h'].map(id => testTask(`${id}1`, { projectId: id }))
  main.answers['tasks.provisionTask'] = id => ({ path: '/', workspaceId: id })
  main.answers['conversations.getConversationsForTask'] = () => []
  main.answers['projects.openProject'] = id => (id === 'h' ? AWAY : ok())
  const { release } = main.hold('projects.openProject')
  await manager.load()
  const task = (id: string) => manager.projects.get(id)?.taskManager?.tasks.get(`${id}1`)
  await vi.waitFor(() => expect([task('a')?.state, task('h')?.state]).toEqual(['unprovisioned', 'unprovisioned']))
  const lives = manager.projects.get('a')!.taskManager!.provisionTask('a1')
  const fails = manager.projects.get('h')!.taskManager!.provisionTask('h1')
  release()
  await expect(fails).rejects.toThrow()
  await lives
  // The task must not show the host's error as its own.
  expect([task('a')?.state, task('h')?.phase]).toEqual(['provisioned', 'idle'])
  expect(main.asked('tasks.provisionTask')).toEqual([['a1', true]])
})

test('a project that cannot be opened has an error message', async () => {
  expectLogged(/Failed to open a project/)
  main.answers['projects.openProject'] = id =>
    id === 'a'
      ? { success: false, error: { type: 'path-not-found', path: '/work/a', message: 'No project found at /work/a' } }
      : Promise.reject(new Error('x'))
  await manager.load()
  await becomes('a', 'path_not_found')
  await becomes('h', 'mount_error')
  const messages = ['a', 'h', 'gone'].map(id => unmountedMountErrorMessage(manager.projects.get(id)))
  expect(messages).toEqual(['No project found at /work/a', 'x', 'Failed to open project'])
})

test('a project opens with its saved view, the shown task and the tasks with running agents', async () => {
  main.answers['viewState.get'] = key => (key === 'project:a' ? { activeView: 'settings' } : null)
  const tasks = ['shown', 'live', 'resting'].map(id => testTask(id, { projectId: 'a' }))
  main.answers['tasks.getTasks'] = () => tasks
  main.answers['tasks.getLiveTasks'] = id => (id === 'a' ? [{ taskId: 'live', runningAgents: [], devServers: [] }] : [])
  main.answers['tasks.provisionTask'] = id => ({ path: '/', workspaceId: id })
  main.answers['conversations.getConversationsForTask'] = () => []
  navigation.navigate('task', { projectId: 'a', taskId: 'shown' })
  // A distant host takes a while to tell which agents are running.
  const { release } = main.hold('tasks.getLiveTasks')
  await manager.load()
  await becomes('a', 'ready')
  const { view, taskManager } = manager.projects.get('a')!.mountedProject!
  await vi.waitFor(() => expect(taskManager.tasks.get('shown')?.state).toBe('provisioned'))
  release()
  expect(view.snapshot).toEqual({ activeView: 'settings', taskViewTab: 'active' })
  const states = () => [...taskManager.tasks.values()].map(({ state }) => state)
  await vi.waitFor(() => expect(states()).toEqual(['provisioned', 'provisioned', 'unprovisioned']))
  // `lastInteractedAt` changes only for the task that the person sees, because the list can be sorted by it.
  const used = [...taskManager.tasks.values()].map(({ data }) => data.lastInteractedAt !== undefined)
  expect(used).toEqual([true, false, false])
})

test('the same path on two machines means two projects', async () => {
  await manager.load()
  const pick = { mode: 'pick', name: 'x', path: '/work/h' } as const
  expect(await manager.createProject({ type: 'ssh', connectionId: 'host' }, pick)).toBe('h')
  expect(await manager.createProject(LOCAL, { ...pick, path: '/work/a' })).toBe('a')
  expect(manager.projects.size).toBe(2)
  // The parent folder of the new project is a project itself.
  const clone = { mode: 'clone', name: 'new', path: '/work/a/', repositoryUrl: 'url' } as const
  const id = await manager.createProject(LOCAL, clone)
  expect(main.asked('github.cloneRepository')).toEqual([['url', '/work/a/new', undefined]])
  expect(manager.projects.get(id)?.data).toMatchObject({ type: 'local', path: '/work/a/new' })
  expect(await added()).toMatchObject([{ type: 'local', strategy: 'clone', success: true }])
  await becomes(id, 'ready')
})

test('a clone never opens the project that has its folder already', async () => {
  await manager.load()
  const refusal = "destination path '/work/a' already exists and is not an empty directory."
  main.answers['github.cloneRepository'] = () => ({ success: false, error: refusal })
  const clone = { mode: 'clone', name: 'a', path: '/work', repositoryUrl: 'acme/a' } as const
  await expect(manager.createProject(LOCAL, clone, 'c')).rejects.toThrow(refusal)
  expect(manager.findProject(LOCAL, { ...clone, path: '/work//' })?.id).toBe('a')
  expect([...manager.projects.keys()]).toEqual(['a', 'h', 'c'])
})

test('who asks again while a repository is being created or cloned gets one project', async () => {
  const { release } = main.hold('github.cloneRepository')
  const clone = { mode: 'clone', name: 'c', path: '/new', repositoryUrl: 'url' } as const
  const adding = [manager.createProject(LOCAL, clone, 'c'), manager.createProject(LOCAL, { ...clone }, 'd')]
  expect(manager.findAddition(LOCAL, clone)?.id).toBe('c')
  release()
  expect(await Promise.all(adding)).toEqual(['c', 'c'])
  expect(main.asked('github.cloneRepository')).toHaveLength(1)
  expect([...manager.projects.keys()]).toEqual(['c'])
  await becomes('c', 'ready')
})

test('a new repository that cannot be cloned stays in the list with the error', async () => {
  main.answers['github.cloneRepository'] = () => ({ success: false, error: 'no space left' })
  const repository = { repositoryName: 'new', repositoryOwner: 'acme', repositoryVisibility: 'private' } as const
  const adding = manager.createProject(LOCAL, { mode: 'new', name: 'new', path: '/work', ...repository }, 'n')
  expect(manager.projects.get('n')).toMatchObject({ state: 'unregistered', phase: 'creating-repo' })
  await expect(adding).rejects.toThrow('no space left')
  expect(main.asked('github.createRepository')).toEqual([[{ name: 'new', owner: 'acme', isPrivate: true }]])
  expect(manager.projects.get('n')).toMatchObject({ phase: 'error', failure: { message: 'no space left' } })
  expect(await added()).toMatchObject([{ strategy: 'create', success: false }])
  // The repository exists by now, so the next try only clones it.
  main.answers['github.cloneRepository'] = () => ({ success: true })
  const { kind: machine, request } = manager.projects.get('n')!.addition!
  await manager.createProject(machine, request, 'n')
  expect(main.asked('github.createRepository')).toHaveLength(1)
  await becomes('n', 'ready')
})

test('a deleted project leaves the list at once, and its stores are disposed', async () => {
  await manager.load()
  await becomes('a', 'ready')
  const { mountedProject } = manager.projects.get('a')!
  for (const projectId of ['a', 'h']) navigation.navigate('project', { projectId })
  main.answers['projects.deleteProject'] = () => Promise.reject(new Error('locked'))
  const failing = manager.deleteProject('a')
  expect(kind('a')).toBe('missing')
  await expect(failing).rejects.toThrow('locked')
  expect(manager.projects.get('a')?.mountedProject).toBe(mountedProject)
  main.answers['projects.deleteProject'] = () => {}
  const dispose = vi.spyOn(mountedProject!, 'dispose')
  await manager.deleteProject('a')
  expect([kind('a'), dispose.mock.calls.length]).toEqual(['missing', 1])
  // Nobody can go back to it.
  expect(navigationHistory.entries.map(entry => 'params' in entry && entry.params)).not.toContainEqual({
    projectId: 'a',
  })
})

test('a project that moves to another host disposes the stores of the old one', async () => {
  await manager.load()
  await becomes('h', 'ready')
  const before = manager.projects.get('h')!.mountedProject!
  const dispose = vi.spyOn(before, 'dispose')
  await manager.updateProjectConnection('h', 'other')
  expect([kind('h'), dispose.mock.calls.length]).toEqual(['bootstrapping', 1])
  await becomes('h', 'ready')
  expect(manager.projects.get('h')!.mountedProject!.data).toMatchObject({ connectionId: 'other' })
})

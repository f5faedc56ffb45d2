/*
 * Runs a real `TaskManagerStore` against a fake main process and checks how tasks move between
 * being created, at rest and live. The fake answers requests by name: `hold` keeps an answer back
 * until `release`, `tell` sends an event, and `asked` lists the arguments of past requests. Before
 * each test a new fake and a new manager are set up, with tasks `a` and `b` loaded but not live.
 * Most races are staged by holding one answer, starting a second action, and then releasing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import type { PullRequest } from '#shared/pull-requests.ts'
import { err, ok } from '#shared/result.ts'
import type { CreateTaskParams, Task } from '#shared/tasks.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { testConversation, testPullRequest, testTask } from '../../core/rpc/test-records.ts'
import { connectMainProcess, type TestMainProcess } from '../../core/rpc/testing.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { ProjectSettingsStore } from '../project-settings/index.ts'
import { taskErrorMessage, TaskManagerStore } from './index.ts'

/**
 * Pull requests are read for this repository. The fork also counts as the project's own, so a
 * request may come from it, but not be opened in it.
 */
const URL = 'https://github.com/acme/app'
const FORK = 'https://github.com/eve/app'

/**
 * The branch has the same name as the task, so a pull request from branch `a` belongs to task `a`.
 * The two conversations are the stored count, which is used only while the task is not live.
 */
const stored = (id: string, more: Partial<Task> = {}) =>
  testTask(id, { taskBranch: id, conversations: { claude: 2 }, ...more })
const request = (id: string, more: Partial<CreateTaskParams> = {}): CreateTaskParams => ({
  id,
  projectId: 'p',
  name: id,
  sourceBranch: { type: 'local', branch: 'main' },
  strategy: { kind: 'no-worktree' },
  ...more,
})
const pullRequest = (number: number, branch: string, more?: Partial<PullRequest>) =>
  testPullRequest(URL, number, branch, more)

let main: TestMainProcess
let manager: TaskManagerStore
let mounts: number

beforeEach(async () => {
  main = connectMainProcess({
    'tasks.getTasks': () => [stored('a'), stored('b')],
    'tasks.createTask': ({ id }) => ({ success: true, data: { task: stored(id) } }),
    'tasks.provisionTask': id => ({ path: `/${id}`, workspaceId: id }),
    'tasks.teardownTask': () => ok(),
    'conversations.getConversationsForTask': () => [],
    'terminals.getTerminalsForTask': () => [],
    'pullRequests.getPullRequestsForTasks': () => ({
      success: true,
      data: {
        repositoryUrl: URL,
        rule: { defaultBranch: 'b', ownRepositories: [URL, FORK] },
        byTask: { a: [pullRequest(1, 'a')] },
      },
    }),
  })
  mounts = 0
  manager = new TaskManagerStore({
    projectId: 'p',
    settingsStore: new ProjectSettingsStore('p'),
    baseRef: 'main',
    mountProject: () => Promise.resolve(void (mounts += 1)),
  })
  // The tests look tasks up in the map before they call anything that would load them.
  await manager.loadTasks()
})
// Removes the manager's event listeners, which would otherwise outlive the test.
afterEach(() => manager.dispose())

/**
 * A live task has a null phase, so its state `provisioned` is returned instead. A task that is not
 * in the list gives undefined.
 */
const phase = (id: string) => {
  const task = manager.tasks.get(id)
  return task && (task.phase ?? task.state)
}

test('simultaneous calls to provision a task send one request', async () => {
  const { release } = main.hold('tasks.provisionTask')
  const both = Promise.all([manager.provisionTask('a'), manager.provisionTask('a')])
  // The phase changes only after the project is mounted and the tasks are loaded, both of which
  // are asynchronous. Progress that arrives before that would be dropped.
  await vi.waitFor(() => expect(phase('a')).toBe('provision'))
  main.tell('task:provision-progress', { projectId: 'p', taskId: 'a', message: 'Resolving worktree…' })
  expect(manager.tasks.get('a')).toMatchObject({
    provisionProgressMessage: 'Resolving worktree…',
    conversationStats: { claude: 2 },
  })
  release()
  await both
  // The task is already live, so this call returns before it sends anything.
  await manager.provisionTask('a')
  expect(main.asked('tasks.provisionTask')).toEqual([['a', true]])
  // The count now comes from the loaded conversations, of which there are none, and no longer from
  // the stored record.
  expect(manager.tasks.get('a')).toMatchObject({
    state: 'provisioned',
    provisionProgressMessage: null,
    provisionedTask: { path: '/a', workspaceId: 'a' },
    conversationStats: {},
  })
  // Each call mounts the project before it looks at the task, so three calls give three mounts but
  // one request.
  expect(mounts).toBe(3)
})

test('a second attempt to provision a task shows nothing of the first one', async () => {
  main.answers['tasks.provisionTask'] = () => Promise.reject(new Error('no space left'))
  for (const step of ['Setting up workspace…', 'Resolving worktree…']) {
    const { release } = main.hold('tasks.provisionTask')
    // The expectation is attached before the release, so that the rejection is handled when it
    // comes.
    const failure = expect(manager.provisionTask('a')).rejects.toThrow('no space left')
    await vi.waitFor(() => expect(phase('a')).toBe('provision'))
    const task = manager.tasks.get('a')
    // In the second round this shows that entering `provision` replaces the whole life object, and
    // with it the old step and error.
    expect(task).toMatchObject({ provisionProgressMessage: null, errorMessage: null })
    main.tell('task:provision-progress', { projectId: 'p', taskId: 'a', message: step })
    expect(task?.provisionProgressMessage).toBe(step)
    release()
    await failure
    expect(taskErrorMessage(task)).toBe('no space left')
  }
})

test('the answer to an older request is ignored', async () => {
  const provisioning = main.hold('tasks.provisionTask')
  const teardown = main.hold('tasks.teardownTask')
  const first = manager.provisionTask('a')
  await vi.waitFor(() => expect(phase('a')).toBe('provision'))
  // Registers itself as the latest request before it returns, so the provisioning answer released
  // next is already outdated.
  const rest = manager.teardownTask('a')
  provisioning.release()
  await first
  expect(phase('a')).toBe('teardown')
  const second = manager.provisionTask('a')
  await vi.waitFor(() => expect(phase('a')).toBe('provisioned'))
  // This answer is outdated too. If it were applied, it would set the phase to `idle` and dispose
  // the live stores.
  teardown.release()
  await Promise.all([rest, second])
  expect(phase('a')).toBe('provisioned')

  // The task is archived while it is being provisioned.
  const late = main.hold('tasks.provisionTask')
  // While this is held, `archivedAt` is set but the teardown has not begun. The `idle` below
  // therefore comes from the check for archived tasks in `provisionTask`.
  const archiving = main.hold('tasks.archiveTask')
  const third = manager.provisionTask('b')
  await vi.waitFor(() => expect(phase('b')).toBe('provision'))
  const archived = manager.archiveTask('b')
  late.release()
  await third
  expect(phase('b')).toBe('idle')
  archiving.release()
  await archived
})

test('a new task is listed at once, and shows what is done and why it could not be created', async () => {
  main.answers['tasks.createTask'] = () => ({
    success: false,
    error: { type: 'project-not-found', message: 'The project is not open.' },
  })
  const failing = manager.createTask(request('new'))
  expect(phase('new')).toBe('creating')
  main.tell('task:provision-progress', { projectId: 'p', taskId: 'new', message: 'Resolving worktree…' })
  expect(manager.tasks.get('new')?.provisionProgressMessage).toBe('Resolving worktree…')
  await expect(failing).rejects.toThrow('The project is not open.')
  expect(phase('new')).toBe('create-error')
  expect(taskErrorMessage(manager.tasks.get('new'))).toBe('The project is not open.')
  await manager.deleteTask('new')
  expect(main.asked('tasks.deleteTask')).toEqual([['p', 'new']])

  // The spy also covers the creation below, so the single expected toast shows that creating a
  // task adds none itself.
  const toasts = vi.spyOn(toastManager, 'add')
  main.answers['tasks.createTask'] = ({ id }) => ({ success: true, data: { task: stored(id) } })
  await manager.createTask(request('new'))
  expect(phase('new')).toBe('provisioned')
  const warning = { title: 'The remote does not answer', message: 'Its last known commit is used.' }
  main.tell('task:creation-warning', { projectId: 'p', warning })
  expect(toasts.mock.calls).toMatchObject([[{ title: warning.title, description: warning.message }]])
})

test('the agent of a new task is connected before anybody looks at it', async () => {
  main.answers['conversations.getConversationsForTask'] = () => [testConversation('talk'), testConversation('other')]
  const talk = { id: 'talk', projectId: 'p', taskId: 'new', provider: 'claude', title: 'Talk' }
  await manager.createTask(request('new', { initialConversation: talk }))
  // Only the initial conversation is connected, not `other`. `createTask` does not wait for the
  // connection, hence the polling.
  await vi.waitFor(() => expect(main.asked('conversations.ensureConversationSession')).toEqual([['p', 't', 'talk']]))
})

test('deleting a task while it is being created is not an error', async () => {
  main.answers['tasks.createTask'] = () => err({ type: 'provision-failed', message: 'The task was deleted' })
  const { release } = main.hold('tasks.createTask')
  const creating = manager.createTask(request('new'))
  await manager.deleteTask('new')
  release()
  // Resolves although the answer is a failure, because the list no longer holds this task's store.
  await creating
  expect(phase('new')).toBeUndefined()
})

test('a failed change is undone', async () => {
  expectLogged(/Failed to change a task/)
  await manager.provisionTask('a')
  const task = manager.tasks.get('a')!
  const fail = () => Promise.reject(new Error('locked'))
  Object.assign(main.answers, {
    'tasks.deleteTask': fail,
    'tasks.archiveTask': fail,
    'tasks.renameTask': fail,
    'tasks.setTaskPinned': fail,
  })
  const before = JSON.stringify(task.data)
  // These are functions so that each attempt starts only after the previous one was undone.
  const attempts = [
    () => manager.archiveTask('a'),
    () => task.rename('new name'),
    () => manager.setTaskPinned('a', true),
  ]
  for (const attempt of attempts) {
    const result = attempt()
    // Checked without waiting, because the change must show before the request is answered.
    expect(JSON.stringify(task.data)).not.toBe(before)
    await expect(result).rejects.toThrow('locked')
    expect(JSON.parse(JSON.stringify(task.data))).toEqual(JSON.parse(before))
  }
  // It is no longer live, but can be provisioned again.
  await expect(manager.deleteTask('a')).rejects.toThrow('locked')
  // Deleting disposes the live stores before the request is sent, so the failure can only put the
  // task back at rest.
  expect(phase('a')).toBe('idle')
  await manager.provisionTask('a')
  expect(phase('a')).toBe('provisioned')
})

test('a task that is not live can be renamed, and gets its new branch name', async () => {
  main.answers['tasks.renameTask'] = (_, id, name) => stored(id, { name, taskBranch: `tolvan/${name}` })
  await manager.tasks.get('b')!.rename('login')
  expect(manager.tasks.get('b')!.data).toMatchObject({ name: 'login', taskBranch: 'tolvan/login' })
})

test('pull requests are assigned to their tasks and kept up to date', async () => {
  manager.followPullRequests()
  const prsOf = (id: string) => (manager.tasks.get(id)!.data as Task).prs
  await vi.waitFor(() => expect(prsOf('a')).toHaveLength(1))
  // Request 1 is known and is replaced in place. Request 2 is added, although it comes from the
  // fork. Request 3 comes from `b`, which is the default branch here, and request 4 was opened in
  // the fork, so task `b` gets neither.
  const news = [
    pullRequest(1, 'a', { status: 'merged' }),
    pullRequest(2, 'a', { headRepositoryUrl: FORK }),
    pullRequest(3, 'b', { headRepositoryUrl: FORK }),
    pullRequest(4, 'b', { repositoryUrl: FORK }),
  ]
  main.tell('pr:updated', { prs: news })
  expect([prsOf('a'), prsOf('b')]).toEqual([news.slice(0, 2), []])

  const reads = () => main.asked('pullRequests.getPullRequestsForTasks').length
  // Each of these fails one condition of the sync listener: not done, a single request, or another
  // repository.
  for (const progress of [{ status: 'running' }, { kind: 'single' }, { remoteUrl: FORK }]) {
    main.tell('pr:sync-progress', { remoteUrl: URL, kind: 'full', status: 'done', ...progress })
  }
  vi.useFakeTimers()
  // Both events are sent twice, but each kind has its own debounce. That makes two loads, and
  // three with the first one. The last answer replaces the list, so request 2 is gone again.
  for (const kind of ['full', 'incremental']) {
    main.tell('pr:sync-progress', { remoteUrl: URL, kind, status: 'done' })
    main.tell('git:ref-changed', { projectId: 'p', kind: 'config' })
  }
  await vi.runAllTimersAsync()
  vi.useRealTimers()
  // One load per kind of event, even if an event is sent several times.
  expect([reads(), prsOf('a')]).toEqual([3, [pullRequest(1, 'a')]])
})

test('a task opens even if its saved view cannot be read', async () => {
  // `provisionTask` reads everything in one `Promise.all`, so a rejected read of the view would
  // end in `provision-error`. The cache must therefore resolve even when the read fails.
  main.answers['viewState.get'] = () => Promise.reject(new Error('damaged'))
  await manager.provisionTask('a')
  expect(phase('a')).toBe('provisioned')
})

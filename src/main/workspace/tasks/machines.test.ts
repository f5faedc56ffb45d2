import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { enterOwnHome } from '../../../../tests/support/own-home.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { makeProject, open, remove, storeTask } from '../../../../tests/support/tasks.ts'
import { log } from '../../core/log/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { projectController, projectManager } from '../projects/index.ts'
import { getUnsavedWork } from '../task-actions/index.ts'
import { taskManager, taskRemovals } from './index.ts'

let sshd: Sshd
let agent: string
let root: string

beforeAll(async () => {
  sshd = await startSshd()
  agent = await sshd.startAgent()
})
afterAll(() => sshd.close())
beforeEach(() => {
  const home = enterOwnHome()
  root = home.root
  vi.stubEnv('SSH_AUTH_SOCK', agent)
  return home.leave
})

/**
 * The project's commands log their calls. The provision command prints a file's content, so that a test can change the
 * machine, and no machine can be ended while there is a file called "busy".
 */
async function openProject(settings: object = {}) {
  const project = makeProject(root, 'app', {
    ...settings,
    workspaceProvider: {
      type: 'script',
      provisionCommand: 'cat ../../machine.json; echo made >> ../../story',
      terminateCommand: '! test -e ../../busy && echo "ended $REMOTE_WORKSPACE_ID" >> ../../story',
    },
  })
  return { project, provider: await open(project) }
}

function offer(machine: { id?: string; port?: number; folder?: string }): void {
  const { id = `it's "7"`, port = sshd.port, folder = 'machine' } = machine
  const worktreePath = join(root, folder)
  if (!existsSync(worktreePath)) TestRepository.clone(join(root, 'projects/app'), worktreePath)
  const output = { id, host: sshd.host, port, username: sshd.username, worktreePath }
  new TestRepository(root).write({ 'machine.json': JSON.stringify(output) })
}

const story = () =>
  readFileSync(join(root, 'story'), 'utf8')
    .split('\n')
    .map(line => line.trim())
    .filter(line => line !== '')
const byoi = (projectId: string, id: string) => storeTask(projectId, id, { branch: null, workspaceProvider: 'byoi' })

test('a machine is ended once, by its own id, when the last of its tasks has ended', async () => {
  const { project, provider } = await openProject()
  offer({})
  const tasks = ['one', 'two'].map(id => byoi(project.id, id))
  for (const task of tasks) {
    const live = await taskManager.provisionTask(provider, task, [])
    expect(live).toMatchObject({
      data: { persistData: { workspaceId: `remote:it's "7"`, sshConnectionId: 'task:one' } },
    })
    expect(live.success && live.data.workspace.path).toBe(join(root, 'machine'))
  }
  await remove(tasks[0]!, 'deleted')
  expect(story()).toEqual(['made', 'made'])
  await remove(tasks[1]!, 'archived')
  await remove(tasks[1]!, 'deleted')
  expect(story()).toEqual(['made', 'made', `ended it's "7"`])
  expect(sshConnectionManager.isConnected('task:one')).toBe(false)
})

test('machines with the same id are not confused', async () => {
  const { project, provider } = await openProject()
  const ids: string[] = []
  for (const folder of ['first', 'second']) {
    offer({ id: '', folder })
    const live = await taskManager.provisionTask(provider, byoi(project.id, folder), [])
    if (!live.success) throw new Error(JSON.stringify(live.error))
    expect(live.data.workspace.path).toBe(join(root, folder))
    ids.push(live.data.persistData.workspaceId)
  }
  expect(ids).toEqual(['remote:', 'remote::second'])
  await projectManager.closeProject(project.id)
  expect(story()).toEqual(['made', 'made', 'ended', 'ended'])
})

test.each([
  ['a new file', machine => machine.write({ 'new.txt': 'work' })],
  ['a commit', machine => machine.commit('work')],
  ['a commit in a worktree', machine => machine.commit('work'), 'worktree'],
] as [string, (machine: TestRepository) => void, 'worktree'?][])(
  'a machine with %s is ended only with its task',
  async (_, work, kind) => {
    expectLogged(/Failed to end the machine of a task/, /Failed to remove what is left of a task/)
    const { project, provider } = await openProject()
    const machine = new TestRepository(join(root, 'machine'))
    if (kind === 'worktree') {
      const main = TestRepository.clone(project.path, join(root, 'main-checkout'))
      main.git('worktree', 'add', '-q', '-b', 'task', machine.path)
    }
    offer({ id: 'full' })
    const task = byoi(project.id, 'task')
    await taskManager.provisionTask(provider, task, [])
    expect(await getUnsavedWork('task')).toBeUndefined()
    work(machine)
    expect(await getUnsavedWork('task')).toMatch(/^(changes in new.txt|the commit)/)

    // An idle task is closed like this after a while.
    await taskManager.teardownTask(task.id)
    expect(await getUnsavedWork('task')).toBe('what is on its machine')
    offer({ id: 'another', folder: 'another' })
    const live = await taskManager.provisionTask(provider, task, [])
    expect(live.success && live.data.workspace.path).toBe(machine.path)
    await remove(task, 'archived')
    await projectManager.closeProject(project.id)
    expect(story()).toEqual(['made'])

    new TestRepository(root).write({ busy: '' })
    await taskRemovals.carryOut(await open(project))
    await remove(task, 'deleted')
    expect(story()).toEqual(['made'])
    rmSync(join(root, 'busy'))
    await taskRemovals.carryOut(await open(project))
    expect(story()).toEqual(['made', 'ended full'])
  },
)

test('a machine that cannot be reached is ended too', async () => {
  expectLogged(
    /SshConnectionManager: connection error/,
    /SshConnectionManager: disconnect called for unknown\/inactive connection/,
    /TaskManager: failed to provision task/,
  )
  const { project, provider } = await openProject()
  offer({ id: 'deaf', port: 1 })
  const task = byoi(project.id, 'task')
  expect(await taskManager.provisionTask(provider, task, [])).toMatchObject({ success: false })
  await remove(task, 'deleted')
  expect(story()).toEqual(['made', 'ended deaf'])
})

test('a machine that outlives the program is ended when its task is deleted', async () => {
  const { project, provider } = await openProject({ tmux: true })
  offer({ id: 'old' })
  const task = byoi(project.id, 'task')
  await taskManager.provisionTask(provider, task, [])
  await projectManager.closeProject(project.id)
  expect(story()).toEqual(['made'])
  await open(project)
  await remove(task, 'deleted')
  expect(story()).toEqual(['made', 'ended old'])
})

test('a deleted project leaves the machines on which there is work', async () => {
  const warn = vi.spyOn(log, 'warn').mockImplementation(() => {})
  const { project, provider } = await openProject()
  for (const id of ['full', 'empty']) {
    offer({ id, folder: id })
    await taskManager.provisionTask(provider, byoi(project.id, id), [])
  }
  new TestRepository(join(root, 'full')).commit('work')
  await projectController.deleteProject(project.id)
  expect(story()).toEqual(['made', 'made', 'ended empty'])
  expect(warn).toHaveBeenCalledWith(
    'A machine of a deleted project was not ended, since it may hold work',
    expect.objectContaining({ remoteWorkspaceId: 'full' }),
  )
})

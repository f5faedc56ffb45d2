import { join } from 'node:path'

import type { Page } from 'playwright-core'

import type { CreateTaskParams } from '#shared/tasks.ts'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import type { ProvisionedTask } from '../../src/renderer/stores/tasks/index.ts'
import { taskForAgent } from './agent.ts'
import { TestRepository } from './repositories.ts'
import type { Sshd } from './sshd.ts'
import type { Tolvan } from './tolvan.ts'
import { waitFor } from './wait-for.ts'

declare const appState: AppState
declare const task: ProvisionedTask

/** The file to build into the window for the functions below. */
export const STORES_PART = join(import.meta.dirname, 'stores-part.ts')

export interface TaskPlace {
  projectId: string
  taskId: string
}

/** Adds a project with a new repository through the window. Returns the project's id. */
export async function addProject({ page }: Tolvan, path: string, name: string, settings: object = {}): Promise<string> {
  const repository = TestRepository.create(path)
  repository.commit('first', { '.tolvan.json': JSON.stringify(settings) })
  const projectId = await page.evaluate(
    project => appState.projects.createProject({ type: 'local' }, { mode: 'pick', ...project }),
    { name, path: repository.path },
  )
  await isOpen(page, projectId)
  return projectId
}

/** Adds a project with a new repository in the home folder of the SSH host. Returns the project's id. */
export async function addRemoteProject(tolvan: Tolvan, sshd: Sshd, name: string): Promise<string> {
  const { page } = tolvan
  const { host, port, username, keyFile: privateKeyPath, home } = sshd
  const repository = TestRepository.create(join(home, name))
  repository.commit('first', { 'a.txt': 'a' })
  const login = { host, port, username, authType: 'key', privateKeyPath, useAgent: false }
  const { id: connectionId } = await tolvan.invoke('ssh.saveConnection', { name: 'Host', ...login })
  const projectId = await page.evaluate(
    ([id, project]) => appState.projects.createProject({ type: 'ssh', connectionId: id }, { mode: 'pick', ...project }),
    [connectionId, { name, path: repository.path }] as const,
  )
  await isOpen(page, projectId)
  return projectId
}

const isOpen = (page: Page, projectId: string) =>
  waitFor('the project to open', () =>
    page.evaluate(id => appState.projects.projects.get(id)?.state === 'mounted', projectId),
  )

/** Resolves when the task is live. */
export async function createTask(
  { page }: Tolvan,
  projectId: string,
  taskId: string,
  params?: Partial<CreateTaskParams>,
): Promise<TaskPlace> {
  await page.evaluate(
    request => appState.projects.projects.get(request.projectId)!.mountedProject!.taskManager.createTask(request),
    taskForAgent(projectId, taskId, params),
  )
  return { projectId, taskId }
}

/** Shows a live task, which the window then has in the variable `task`. Returns the task's folder. */
export async function showTask({ page }: Tolvan, place: TaskPlace): Promise<string> {
  await page.evaluate(to => appState.navigation.navigate('task', to), place)
  const find = ({ projectId, taskId }: TaskPlace) => {
    const live = appState.projects.projects.get(projectId)?.mountedProject?.taskManager.tasks.get(taskId)
    return live?.provisionedTask && Object.assign(globalThis, { task: live.provisionedTask })
  }
  await page.waitForFunction(find, place)
  return page.evaluate(() => task.path)
}

/** The text of a file in the shown task that was typed and not saved, as it is stored for the next start. */
export async function keptText({ page, invoke }: Tolvan, path: string): Promise<string | undefined> {
  const place = await page.evaluate(() => [task.projectId, task.workspaceId])
  const texts: { filePath: string; content: string }[] = await invoke('editorBuffer.listBuffers', ...place)
  return texts.find(({ filePath }) => filePath === path)?.content
}

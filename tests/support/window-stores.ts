import { join } from 'node:path'

import type { CreateTaskParams } from '#shared/tasks.ts'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import type { ProvisionedTask } from '../../src/renderer/stores/tasks/index.ts'
import { taskForAgent } from './agent.ts'
import { TestRepository } from './repositories.ts'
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
  await waitFor('the project to open', () =>
    page.evaluate(id => appState.projects.projects.get(id)?.state === 'mounted', projectId),
  )
  return projectId
}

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

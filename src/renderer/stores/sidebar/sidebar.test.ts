import { autorun, observable, runInAction } from 'mobx'
import { beforeEach, expect, test } from 'vitest'

import type { Project } from '#shared/projects.ts'
import type { Task } from '#shared/tasks.ts'

import { ProjectManagerStore } from '../projects/index.ts'
import { createUnmountedProject, createUnregisteredProject } from '../projects/project-store.ts'
import { type TaskStore } from '../tasks/index.ts'
import { createUnprovisionedTask, createUnregisteredTask } from '../tasks/task-store.ts'
import { SidebarStore } from './index.ts'

let projects: ProjectManagerStore
let sidebar: SidebarStore

beforeEach(() => {
  projects = new ProjectManagerStore()
  sidebar = new SidebarStore(projects)
})

/** Returns a fixed time minus `age` in hours. */
const time = (age: number) => new Date(1.7e12 - age * 3.6e6).toISOString()
/** The format of the database. */
const databaseTime = (age: number) => time(age).slice(0, 19).replace('T', ' ')

function task(id: string, createdAgo: number, more: Partial<Task> = {}): TaskStore {
  const createdAt = databaseTime(createdAgo)
  return createUnprovisionedTask({ id, name: id, createdAt, updatedAt: createdAt, isPinned: false, ...more } as Task)
}

/** Adds a closed project whose tasks load when `arrive` is called. */
function addProject(id: string) {
  const project = createUnmountedProject({ id, name: id } as Project)
  const taskManager = observable({ isLoaded: false, tasks: observable.map<string, TaskStore>({}, { deep: false }) })
  const arrive = (...tasks: TaskStore[]) =>
    runInAction(() => {
      for (const each of tasks) taskManager.tasks.set(each.data.id, each)
      taskManager.isLoaded = true
    })
  runInAction(() => {
    Object.assign(project, { tasks: { taskManager } })
    projects.projects.set(id, project)
  })
  return { arrive, tasks: taskManager.tasks }
}

/** Returns the rows as text such as "A a1 a2 B", with projects in capitals. */
const rows = () =>
  sidebar.sidebarRows.map(row => (row.kind === 'project' ? row.projectId.toUpperCase() : row.taskId)).join(' ')

test('a project expands with its first task, but not when its tasks have just loaded', () => {
  sidebar.restoreSnapshot({ expandedProjectIds: ['b'] })
  const [a, b, c] = ['a', 'b', 'c'].map(addProject)
  a!.arrive(task('a1', 1))
  b!.arrive(task('b1', 1), task('b2', 2))
  c!.arrive()
  expect(rows()).toBe('A B b1 b2 C')
  c!.arrive(task('c1', 0))
  expect(rows()).toBe('A B b1 b2 C c1')
  sidebar.collapseAllProjects()
  c!.arrive(task('c2', 0))
  expect(rows()).toBe('A B C')
})

test('projects and tasks keep the person’s order, with new ones on top', () => {
  for (const id of ['a', 'b', 'c']) addProject(id).arrive(task(`${id}1`, 1), task(`${id}2`, 2), task(`${id}3`, 3))
  sidebar.expandAllProjects()
  sidebar.setProjectOrder(['c', 'gone', 'a'])
  sidebar.setTaskOrder('c', ['c3', 'gone', 'c1'])
  runInAction(() => projects.projects.set('n', createUnregisteredProject('n', 'new', 'cloning')))
  expect(rows()).toBe('N C c2 c3 c1 A a1 a2 a3 B b1 b2 b3')
  sidebar.applySort('created-at')
  sidebar.setProjectTagsMap({ a: ['work'], b: ['home', 'work'] })
  sidebar.toggleTagFilter('home')
  expect(rows()).toBe('B b1 b2 b3')
  sidebar.updateProjectTags('b', ['work'])
  expect(rows()).toBe('N C c1 c2 c3 A a1 a2 a3 B b1 b2 b3')
})

test('projects without an order of their own are sorted by age', () => {
  for (const [id, age] of [
    ['b', 2],
    ['c', 1],
    ['a', 3],
  ] as const) {
    const project = { id, name: id, createdAt: databaseTime(age) } as Project
    runInAction(() => projects.projects.set(id, createUnmountedProject(project)))
  }
  expect(rows()).toBe('C B A')
})

test('times are compared across formats', () => {
  const { arrive } = addProject('a')
  sidebar.expandAllProjects()
  const used = { lastInteractedAt: time(0.5) }
  arrive(task('old', 9, used), task('unused', 1), task('gone', 0, { archivedAt: time(0) }), task('same', 1))
  const placeholder = { createdAt: time(0), lastInteractedAt: time(0), statusChangedAt: time(0), isPinned: false }
  arrive(createUnregisteredTask({ id: 'new', name: 'new', status: 'in_progress', ...placeholder }))
  expect(rows()).toBe('A new same unused old')
  sidebar.applySort('updated-at')
  expect(rows()).toBe('A new old same unused')
  sidebar.restoreSnapshot({ taskSortBy: 'name' as 'created-at' })
  expect(sidebar.taskSortBy).toBe('updated-at')
})

test('a change that moves no task leaves the lists unchanged', () => {
  const { arrive, tasks } = addProject('a')
  arrive(task('a1', 1, { isPinned: true }), task('a2', 2))
  sidebar.expandAllProjects()
  let drawn = 0
  const stop = autorun(() => {
    drawn += sidebar.sidebarRows.length + sidebar.pinnedSidebarEntries.length > 0 ? 1 : 0
  })
  runInAction(() => Object.assign(tasks.get('a1')!.data, { lastInteractedAt: time(0), name: 'renamed' }))
  expect(drawn).toBe(1)
  runInAction(() => Object.assign(tasks.get('a2')!.data, { isPinned: true }))
  expect(drawn).toBe(2)
  expect(sidebar.pinnedSidebarEntries.map(({ taskId }) => taskId)).toEqual(['a1', 'a2'])
  stop()
})

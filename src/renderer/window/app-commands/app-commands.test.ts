import { runInAction } from 'mobx'
import { expect, test, vi } from 'vitest'

import { commandRegistry, type CommandProvider } from '../../core/commands/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { views } from '../../core/views/index.ts'
import { getProjectManagerStore } from '../../stores/app-state/index.ts'
import { createUnregisteredProject } from '../../stores/projects/project-store.ts'
import { setupCommands } from './index.ts'

vi.stubGlobal('tolvan', { invoke: () => Promise.resolve(null) })
const Nothing = () => null
const ids = () => commandRegistry.activeCommands.map(({ id }) => id.replace('app.', '')).join(' ')

test('commands belong to the shown view', () => {
  const provide = vi.fn(({ taskId }: { taskId: string }): CommandProvider => ({
    scopeId: 'task',
    getCommands: () => [{ id: taskId, label: taskId, description: '', group: 'Task', execute: () => {} }],
  }))
  views.task = { MainPanel: Nothing, commandProvider: provide }
  setupCommands()
  expect(ids()).toBe('settings newProject cloneProject createRepository navigateBack navigateForward')

  navigation.navigate('task', { projectId: 'p', taskId: 't1' })
  expect(ids()).toBe('t1 settings newProject cloneProject createRepository newTask navigateBack navigateForward')
  navigation.navigate('task', { projectId: 'p', taskId: 't1' })
  expect(provide).toHaveBeenCalledTimes(1)
  navigation.navigate('task', { projectId: 'p', taskId: 't2' })
  expect(ids()).toMatch(/^t2 settings/)

  views.project = { MainPanel: Nothing, commandProvider: () => ({ ...provide({ taskId: 'p1' }), scopeId: 'project' }) }
  navigation.navigate('project', { projectId: 'p' })
  expect(ids()).toMatch(/^p1 settings/)
  expect(commandRegistry.dispatch('settings')).toBe(true)
  const project = createUnregisteredProject('p', 'Project', 'cloning')
  runInAction(() => getProjectManagerStore().projects.set('p', project))
  expect(ids()).toBe('settings newProject navigateBack navigateForward')
})

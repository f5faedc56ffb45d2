/*
 * Tests the accessors and the way back through the history against the real appState, whose
 * projects are replaced by plain maps. The tasks and the mocks are shared by the tests, while the
 * projects are built anew before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'

import type { Task } from '#shared/tasks.ts'

import { createUnprovisionedTask, createUnregisteredTask } from '../tasks/task-store.ts'
import { appState, applyHistoryEntry, getRegisteredTaskData, getTaskView } from './index.ts'

/**
 * These mocks are not reset here, so a test before the history test must not call them, or its
 * check for no calls would fail.
 */
const setActiveTab = vi.fn()
const visit = vi.fn()
/**
 * The tab has no isActive, so applyHistoryEntry does not take it for the active one and goes on to
 * activate it.
 */
const tabManager = { resolvedTabs: [{ kind: 'file', tabId: 'open' }], setActiveTab }
const tasks = new Map<string, object>([
  ['new', createUnregisteredTask({ name: 'New' } as Task)],
  ['idle', createUnprovisionedTask({ name: 'Idle' } as Task)],
  ['busy', { state: 'provisioned', data: { name: 'Busy' }, provisionedTask: { taskView: { tabManager, visit } } }],
])

beforeEach(() => {
  vi.stubGlobal('tolvan', { invoke: () => Promise.resolve() })
  const projects = new Map<string, object>([
    ['open', { name: 'Open', taskManager: { tasks } }],
    ['closed', { name: 'Closed', mountedProject: null }],
  ])
  // The accessors read appState.projects at each call, so they find the replacement.
  Object.assign(appState, { projects: { projects } })
})

test('an accessor returns undefined when a store on the way is missing', () => {
  // Each call stops elsewhere: no task manager, a task that is not provisioned, and no project.
  expect([getTaskView('closed', 'busy'), getTaskView('open', 'idle'), getTaskView('gone', 'x')]).toEqual([
    undefined,
    undefined,
    undefined,
  ])
  expect(getTaskView('open', 'busy')).toEqual({ tabManager, visit })
  expect(getRegisteredTaskData('open', 'new')).toBeUndefined()
  expect(getRegisteredTaskData('open', 'idle')).toEqual({ name: 'Idle' })
})

test('going back shows the place with its earlier parameters', () => {
  const { navigation, history } = appState
  navigation.navigate('settings', { tab: 'account' })
  navigation.navigate('skills')
  // Opened without parameters, so the view keeps the account tab from its first visit.
  navigation.navigate('settings')
  navigation.navigate('home')
  history.push({ kind: 'tab', projectId: 'open', taskId: 'busy', tabId: 'open' })
  // No tab has this id, so applying the entry opens the task but activates nothing.
  history.push({ kind: 'tab', projectId: 'open', taskId: 'busy', tabId: 'closed' })
  applyHistoryEntry(history.entries.at(-1)!)
  expect(setActiveTab).not.toHaveBeenCalled()
  history.back(applyHistoryEntry)
  expect(setActiveTab).toHaveBeenCalledWith('open')
  expect(visit).toHaveBeenCalledWith('main')
  expect(navigation.viewParamsStore.task).toEqual({ projectId: 'open', taskId: 'busy' })
  // The first step back leads to home, the second to settings.
  history.back(applyHistoryEntry)
  history.back(applyHistoryEntry)
  expect(navigation.currentViewId).toBe('settings')
  expect(navigation.viewParamsStore.settings).toEqual({ tab: 'account' })
})

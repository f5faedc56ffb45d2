import { act, cleanup, render, screen } from '@testing-library/react'
import { observable, runInAction } from 'mobx'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { navigation } from '../../core/navigation/index.ts'
import { sshConnections } from '../../core/ssh-connections/index.ts'
import { views } from '../../core/views/index.ts'
import { appState } from '../../stores/app-state/index.ts'
import { firstScreen } from '../onboarding/index.ts'
import { AppMenuEvents } from './app-menu-events.tsx'
import { bootstrap } from './index.ts'
import { reachHosts } from './reach-hosts.ts'

const listeners = new Map<string, (data?: unknown) => void>()
const send = (channel: string, data?: unknown) => act(() => listeners.get(channel)?.(data))
const invoke = vi.fn((channel: string): Promise<unknown> =>
  Promise.resolve(channel === 'conversations.getAgentStates' ? [] : {}),
)
vi.stubGlobal('tolvan', {
  invoke,
  eventSend: vi.fn(),
  eventOn: (channel: string, listen: () => void) => {
    listeners.set(channel, listen)
    return () => listeners.delete(channel)
  },
})
beforeEach(() => navigation.navigate('home'))
afterEach(cleanup)

test('a failed start shows the reason and deletes no saved state', async () => {
  expectLogged(/Renderer bootstrap failed/)
  document.body.innerHTML = '<div id="root"></div>'
  const answer = invoke.getMockImplementation()!
  invoke.mockImplementation(channel =>
    channel === 'projects.getProjects' ? Promise.reject(new Error('database is locked')) : answer(channel),
  )
  await act(bootstrap)
  invoke.mockImplementation(answer)
  expect(screen.getByRole('alert').textContent).toContain('database is locked')
  expect(invoke.mock.calls.flat()).not.toContain('viewState.reset')
  document.body.innerHTML = ''
})

test('a notification leads to its conversation as soon as its task is live', async () => {
  views.task = { MainPanel: () => null }
  const conversations = observable.map<string, object>()
  const openConversation = vi.fn()
  const visit = vi.fn()
  const taskView = { tabManager: { conversations: { conversations }, openConversation }, visit }
  const tasks = new Map([['t', { provisionedTask: { taskView } }]])
  Object.assign(appState, { projects: { projects: new Map([['p', { taskManager: { tasks } }]]) } })
  const { unmount } = render(<AppMenuEvents />)

  send('notification:focus-task', { projectId: 'p', taskId: 't', conversationId: 'c' })
  expect([navigation.currentViewId, navigation.viewParamsStore.task]).toEqual(['task', { projectId: 'p', taskId: 't' }])
  send('notification:focus-task', { projectId: 'p', taskId: 't', conversationId: 'never' })
  expect(openConversation).not.toHaveBeenCalled()
  runInAction(() => conversations.set('c', {}))
  await vi.waitFor(() => expect(visit).toHaveBeenCalledExactlyOnceWith('main'))
  expect(openConversation).toHaveBeenCalledExactlyOnceWith('c')
  unmount()
})

test('the menu opens the settings, even over the greeting after the first start', () => {
  render(<AppMenuEvents />)
  views.settings = { MainPanel: () => null }
  firstScreen.finish()
  expect(firstScreen.view).toBe('welcome')
  send('menu:open-settings')
  expect([navigation.currentViewId, firstScreen.view]).toEqual(['settings', 'workspace'])
})

test('the menu looks for updates where the person sees the result', () => {
  render(<AppMenuEvents />)
  views.settings = { MainPanel: () => null }
  navigation.navigate('settings', { tab: 'account' })
  send('menu:check-for-updates')
  expect(navigation.viewParamsStore.settings).toEqual({ tab: 'general' })
  expect(invoke).toHaveBeenCalledWith('update.check')
})

test('the hosts of the shown project and of live tasks are retried until they are connected', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  views.project = { MainPanel: () => null }
  const data = { type: 'ssh', connectionId: 'box' }
  const tasks = observable.map({ fix: { provisionedTask: {} } })
  const farther = { data: { ...data, connectionId: 'other' }, mountedProject: { taskManager: { tasks } } }
  const projects = new Map<string, object>([
    ['far', { data }],
    ['farther', farther],
  ])
  Object.assign(appState, { projects: { projects } })
  onTestFinished(reachHosts())
  const asked = async (ms: number) => {
    invoke.mockClear()
    await vi.advanceTimersByTimeAsync(ms)
    const hosts = invoke.mock.calls.flatMap(([channel, ...[host]]: unknown[]) =>
      channel === 'ssh.reach' ? [host] : [],
    )
    return [...new Set(hosts)]
  }
  expect(await asked(60_000)).toEqual(['other'])
  navigation.navigate('project', { projectId: 'far' })
  expect(await asked(60_000)).toEqual(['box', 'other'])
  sshConnections.connectionStatesResource.setValue({ box: 'connected' })
  expect(await asked(60_000)).toEqual(['other'])
  runInAction(() => tasks.clear())
  expect(await asked(60_000)).toEqual([])
})

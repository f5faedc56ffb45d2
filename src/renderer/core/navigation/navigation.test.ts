import { autorun } from 'mobx'
import { beforeEach, expect, test, vi } from 'vitest'

import { modalStore } from '../modals/index.ts'
import { NavigationHistoryStore, type HistoryEntry } from './history-store.ts'
import { navigation, navigationHistory } from './index.ts'

const invoke = vi.fn<(channel: string, ...args: unknown[]) => Promise<unknown>>(() => Promise.resolve(undefined))
beforeEach(() => void vi.stubGlobal('tolvan', { invoke }))

const view = (id: string, params = {}) => ({ kind: 'view', viewId: id, params }) as HistoryEntry
const tab = (tabId: string, taskId = 't') => ({ kind: 'tab', projectId: 'p', taskId, tabId }) as HistoryEntry

test('a view keeps its last parameters, and every navigation closes the dialog', () => {
  modalStore.setModal('feedbackModal', {})
  navigation.navigate('settings', { tab: 'account' })
  expect(modalStore.isOpen).toBe(false)
  navigation.navigate('settings', { tab: 'integrations' })
  navigation.navigate('task', { projectId: 'p', taskId: 't' })
  navigation.navigate('settings')
  navigation.updateViewParams('task', { taskId: 'u' })
  expect(navigation.snapshot).toEqual({
    currentViewId: 'settings',
    viewParams: { settings: { tab: 'integrations' }, task: { projectId: 'p', taskId: 'u' } },
  })
  // Two tabs of the settings count as one place. A task itself adds none, only its tabs do.
  expect(navigationHistory.entries).toEqual([view('settings', { tab: 'account' })])
})

test('back and forward move through the places, and a new place removes those ahead', () => {
  const history = new NavigationHistoryStore()
  const enabled: unknown[] = []
  autorun(() => enabled.push([history.canGoBack, history.canGoForward]))
  const places = [view('home'), view('project', { projectId: 'a' }), view('project', { projectId: 'b' }), tab('1')]
  for (const place of places) {
    history.push(place)
    history.push({ ...place })
  }
  expect(history.entries).toEqual(places)
  const applied: HistoryEntry[] = []
  const apply = (entry: HistoryEntry) => {
    applied.push(entry)
    history.push(view('skills'))
  }
  history.back(apply)
  history.back(apply)
  history.forward(apply)
  expect(applied).toEqual([places[2], places[1], places[2]])
  expect(enabled.at(-1)).toEqual([true, true])
  expect(() =>
    history.back(() => {
      throw new Error('gone')
    }),
  ).toThrow('gone')
  history.push(view('mcp'))
  expect(history.entries).toEqual([places[0], places[1], view('mcp')])

  for (let n = 0; n < 60; n++) history.push(tab(String(n)))
  expect(history.entries).toHaveLength(50)
  expect([history.entries[0], history.index, history.canGoForward]).toEqual([tab('10'), 49, false])
})

test.each([
  ['another place', ['a', 'b*', 'c'], 'c', ['a', 'b*']],
  ['the present place', ['a*', 'b'], 'a', ['b*']],
  ['the only place', ['a*'], 'a', []],
  ['what lay between two visits of a place', ['a', 'b', 'a*', 'c'], 'b', ['a*', 'c']],
])('%s is pruned', (_, before, gone, after) => {
  const history = new NavigationHistoryStore()
  history.entries = before.map(name => tab(name[0]!))
  history.index = before.findIndex(name => name.endsWith('*'))
  history.prune(entry => entry.kind === 'tab' && entry.tabId === gone)
  const names = history.entries.map(
    (entry, index) => Reflect.get(entry, 'tabId') + (index === history.index ? '*' : ''),
  )
  expect(names).toEqual(after)
  if (after.length === 0) expect(history.index).toBe(-1)
})

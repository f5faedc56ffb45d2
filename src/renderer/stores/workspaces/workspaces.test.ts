import { beforeEach, expect, test, vi } from 'vitest'

import { navigation } from '../../core/navigation/index.ts'
import { toastManager } from '../../core/toast/toast.ts'
import { ProjectSettingsStore } from '../project-settings/index.ts'
import { WorkspaceRegistryStore } from './workspace-registry.ts'

/** The channels of all requests. */
let sent: string[]
beforeEach(() => {
  sent = []
  const invoke = (channel: string) => {
    sent.push(channel)
    return Promise.resolve({ success: false, error: { type: 'not_found' } })
  }
  vi.stubGlobal('tolvan', { invoke, eventOn: () => () => {} })
})

const settingsStore = new ProjectSettingsStore('p')
const task = (id: string) => ({ data: { id, name: `Task ${id}` } })

test('tasks in one folder share its stores until the last one is released', () => {
  const registry = new WorkspaceRegistryStore()
  const [a, b] = [task('a'), task('b')]
  const store = registry.acquire('p', 'w', a, { settingsStore })
  expect(registry.acquire('p', 'w', b, { settingsStore, sshConnectionId: 'late' })).toBe(store)
  const others = [registry.acquire('p', 'v', b, { settingsStore }), registry.acquire('p2', 'w', b, { settingsStore })]
  expect(new Set([store, ...others]).size).toBe(3)
  expect(store.tasks).toEqual([a, b])
  expect(store.connectionState).toBeNull()

  const watches = () => sent.filter(channel => channel === 'fs.watchSetPaths').length
  for (let times = 0; times < 2; times++) registry.activate('p', 'w')
  registry.activate('p', 'gone')
  const once = watches()
  expect(once).toBeGreaterThan(0)
  const reloads = others.map(({ lifecycleScripts }) => vi.spyOn(lifecycleScripts, 'reload').mockResolvedValue())
  registry.reloadLifecycleScripts('p')
  expect(reloads.map(reload => reload.mock.calls.length)).toEqual([1, 0])

  const end = vi.spyOn(store.git, 'dispose')
  registry.release('p', 'w', a)
  registry.release('p', 'gone', a)
  expect([store.tasks.slice(), end.mock.calls.length]).toEqual([[b], 0])
  registry.release('p', 'w', b)
  expect(end).toHaveBeenCalledOnce()
  expect(registry.acquire('p', 'w', a, { settingsStore })).not.toBe(store)
})

test('a workspace counts as shown if any of its tasks is', () => {
  const registry = new WorkspaceRegistryStore()
  const store = registry.acquire('p', 'w', task('a'), { settingsStore, sshConnectionId: 'box' })
  registry.acquire('p', 'w', task('b'), { settingsStore })
  const isShown = (taskId: string) => {
    navigation.navigate('task', { projectId: 'p', taskId })
    return store.isShown
  }
  expect([isShown('a'), isShown('b'), isShown('c')]).toEqual([true, true, false])
  expect(store.connectionState).toBe('disconnected')
})

test('what fails is said with the name of its task while another one is shown', async () => {
  const say = vi.spyOn(toastManager, 'add')
  const first = task('a')
  const store = new WorkspaceRegistryStore().acquire('p', 'w', first, { settingsStore })
  for (const taskId of ['a', 'b']) {
    navigation.navigate('task', { projectId: 'p', taskId })
    await store.git.pull()
  }
  store.removeTask(first)
  await store.git.pull()
  const title = 'Failed to pull changes'
  const named = `${title} in "Task a"`
  expect(say.mock.calls).toMatchObject([[{ title }], [{ title: named }], [{ title: named }]])
})

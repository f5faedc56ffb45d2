import { autorun } from 'mobx'
import { beforeEach, expect, test, vi } from 'vitest'

import type { DependencyState } from '#shared/dependencies.ts'

import { DependenciesStore } from './dependencies-store.ts'

const state = (id: string, status: DependencyState['status'], category: DependencyState['category'] = 'agent') =>
  ({ id, category, status, version: null, path: null, checkedAt: 0 }) satisfies DependencyState

let send: (event: { id: string; state: DependencyState; connectionId?: string }) => void
const invoke = vi.fn<(channel: string, ...args: unknown[]) => Promise<unknown>>()
const sent = (channel: string) => invoke.mock.calls.filter(([name]) => name === channel).map(([, ...args]) => args)

beforeEach(() => {
  invoke
    .mockReset()
    .mockImplementation(channel =>
      Promise.resolve(
        channel === 'dependencies.getAll'
          ? { git: state('git', 'available', 'core'), claude: state('claude', 'available'), pi: state('pi', 'missing') }
          : { success: true, data: state('pi', 'available') },
      ),
    )
  vi.stubGlobal('tolvan', { invoke, eventOn: (_: string, callback: typeof send) => (send = callback) })
})

test('each machine has its own list of agents, which follows new results', async () => {
  const store = new DependenciesStore()
  const seen: unknown[] = []
  autorun(() => seen.push([store.localInstalledAgents, store.remoteInstalledAgents('host')]))
  store.start()
  await vi.waitFor(() => expect(seen.at(-1)).toEqual([['claude'], ['git', 'claude']]))
  expect(sent('dependencies.probeCategory')).toEqual([['agent', 'host']])
  send({ id: 'pi', state: state('pi', 'available') })
  send({ id: 'claude', state: state('claude', 'missing'), connectionId: 'host' })
  expect(seen.at(-1)).toEqual([['claude', 'pi'], ['git']])
  store.dispose()
})

test('the same installation runs only once, and a failed one triggers no search', async () => {
  const store = new DependenciesStore()
  const installs = [store.install('pi'), store.install('pi'), store.install('pi', 'host')]
  expect([store.isInstalling('pi'), store.isInstalling('pi', 'host'), store.isInstalling('claude')]).toEqual([
    true,
    true,
    false,
  ])
  const [first, second] = await Promise.all(installs)
  expect(second).toBe(first)
  expect(sent('dependencies.install')).toEqual([
    ['pi', undefined],
    ['pi', 'host'],
  ])
  expect(store.isInstalling('pi')).toBe(false)

  const failure = { success: false, error: { type: 'no-install-command', id: 'pi' } }
  invoke.mockClear().mockResolvedValueOnce(failure)
  expect(await store.install('pi')).toEqual(failure)
  expect(invoke).toHaveBeenCalledTimes(1)
})

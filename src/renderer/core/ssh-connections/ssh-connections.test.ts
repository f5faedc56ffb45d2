import { beforeEach, expect, test, vi } from 'vitest'

import type { SshConnectionConfig } from '#shared/ssh.ts'

import { SshConnectionStore } from './ssh-connection-store.ts'

const connection = (id: string, name = id): SshConnectionConfig => {
  return { id, name, host: 'host', port: 22, username: 'me', authType: 'agent', useAgent: true }
}

let send: (event: { type: string; connectionId: string }) => void
const answers: Record<string, (...args: any[]) => unknown> = {
  'ssh.getConnections': () => [connection('a'), connection('b')],
  'ssh.getConnectionState': () => ({ a: 'connected', b: 'reconnecting' }),
  'ssh.saveConnection': (config: SshConnectionConfig) => config,
}
const invoke = vi.fn(async (channel: string, ...args: unknown[]) => answers[channel]?.(...args))
const ready = vi.fn()

beforeEach(() => {
  invoke.mockClear()
  ready.mockClear()
  vi.stubGlobal('tolvan', { invoke, eventOn: (_: string, callback: typeof send) => (send = callback) })
})

async function started(): Promise<SshConnectionStore> {
  const store = new SshConnectionStore(ready)
  store.start()
  store.start()
  await vi.waitFor(() => expect(store.isLoading).toBe(false))
  expect(invoke).toHaveBeenCalledTimes(2)
  return store
}

test('the state of each connection follows its events, and a connected host is reported', async () => {
  const store = await started()
  expect(ready.mock.calls).toEqual([['a']])
  for (const [type, shown] of [
    ['reconnect-failed', 'disconnected'],
    ['error', 'error'],
    ['reconnected', 'connected'],
  ] as const) {
    send({ type, connectionId: 'b' })
    expect(store.stateFor('b')).toBe(shown)
  }
  expect(ready.mock.calls).toEqual([['a'], ['b']])
  expect(store.stateFor('unknown')).toBe('disconnected')
  await store.connect('a')
  await store.connect('c')
  expect(invoke.mock.calls.slice(2)).toEqual([['ssh.connect', 'c']])
})

test('the list changes only after a change was saved', async () => {
  const store = await started()
  const saving = store.saveConnection(connection('b', 'renamed'))
  expect(store.isLoading).toBe(true)
  await saving
  await store.saveConnection(connection('c'))
  await store.renameConnection('c', 'new')
  await store.deleteConnection('a')
  expect(store.connections.map(({ name }) => name)).toEqual(['renamed', 'new'])
  expect(store.connectionStates).toEqual({ b: 'reconnecting' })

  invoke.mockRejectedValueOnce(new Error('locked'))
  await expect(store.deleteConnection('b')).rejects.toThrow('locked')
  expect(store.connections).toHaveLength(2)
  expect(store.isLoading).toBe(false)
})

import { expect, test, vi } from 'vitest'

import { DevServerStore, followDevServers, recallDevServers } from './index.ts'

test('a task has the running servers of its terminals and of its folder’s scripts', () => {
  let tell = (_event: unknown) => {}
  vi.stubGlobal('tolvan', { eventOn: (_: string, listener: typeof tell) => ((tell = listener), () => {}) })
  const stop = followDevServers()
  const url = (taskId: string, terminalId: string, address: string) =>
    tell({ type: 'url', taskId, terminalId, url: address })

  recallDevServers([{ scopeId: 'task', terminalId: 'before', url: 'a' }])
  url('task', 'one', 'b')
  url('folder', 'run', 'b')
  url('other', 'x', 'c')
  url('task', '', 'd')
  url('task', 'two', '')
  const { urls } = new DevServerStore('task', 'folder')
  expect(urls).toEqual(['a', 'b'])
  url('task', 'before', 'new')
  tell({ type: 'exit', taskId: 'task', terminalId: 'one' })
  tell({ type: 'exit', taskId: 'task', terminalId: 'unknown' })
  expect(new DevServerStore('task', 'folder').urls).toEqual(['new', 'b'])
  expect(new DevServerStore('another', 'folder').urls).toEqual(['b'])
  const onHost = new DevServerStore('another', 'folder', { isOnHost: true })
  expect([onHost.urls, onHost.urlsOnHost]).toEqual([[], ['b']])
  stop()
})

import { EventEmitter } from 'node:events'

import type { Client } from 'ssh2'
import { expect, onTestFinished, test, vi } from 'vitest'

import { SshSessions } from './sessions.ts'

// Ending takes a while, so none of them has closed by the end of the test.
const connect = () => Object.assign(new EventEmitter(), { end: vi.fn() }) as unknown as Client

test('a further connection that closes because it is idle gets no new session', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sessions = new SshSessions(connect(), async () => connect())
  for (let n = 0; n < 10; n++) void sessions.open(() => new Promise(() => {}))
  const client = () => sessions.open(async session => session.client)

  const further = await client()
  expect(await client()).toBe(further)
  vi.advanceTimersByTime(60_000)
  expect(further.end).toHaveBeenCalledOnce()
  expect(await client()).not.toBe(further)
  sessions.end()
  expect(vi.getTimerCount()).toBe(0)
})

test('a session that nobody needs yet keeps no further connection open', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const sessions = new SshSessions(connect(), async () => connect())
  for (let n = 0; n < 10; n++) void sessions.open(() => new Promise(() => {}))
  const further = await sessions.open(async session => session.client)
  const close = vi.fn()
  expect(sessions.openAhead(() => new Promise(() => {}), close)?.client).toBe(further)
  vi.advanceTimersByTime(60_000)
  expect(close).toHaveBeenCalledOnce()
  expect(further.end).toHaveBeenCalledOnce()
})

test('a connection that refused a session is tried again after a while', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const main = connect()
  const sessions = new SshSessions(main, async () => connect())
  void sessions.open(() => new Promise(() => {}))
  const refusal = new Error('(SSH) Channel open failure: open failed')
  const client = (isRefused = false) =>
    sessions.open(async session => {
      if (isRefused && session.client === main) throw refusal
      return session.client
    })
  expect(await client(true)).not.toBe(main)
  expect(await client()).not.toBe(main)
  vi.advanceTimersByTime(60_000)
  expect(await client()).toBe(main)
})

test('a connection is opened ahead of its use only if there is no room, and not on a host that allows few sessions', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const connectMore = vi.fn(async () => connect())
  const sessions = new SshSessions(connect(), connectMore)
  const stay = () => new Promise<never>(() => {})
  sessions.growAhead()
  expect(connectMore).not.toHaveBeenCalled()
  for (let n = 0; n < 9; n++) void sessions.open(stay)
  sessions.growAhead()
  expect(connectMore).toHaveBeenCalledOnce()

  connectMore.mockClear()
  const few = new SshSessions(connect(), connectMore)
  void few.open(stay)
  const refuse = vi
    .fn<() => Promise<void>>()
    .mockRejectedValueOnce(new Error('(SSH) Channel open failure: open failed'))
  await few.open(refuse)
  expect(connectMore).toHaveBeenCalledOnce()
  void few.open(stay)
  few.growAhead()
  expect(connectMore).toHaveBeenCalledOnce()
})

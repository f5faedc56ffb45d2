import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { storageFailureChannel } from '#shared/events.ts'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { closeDatabase, db, run, sqlite } from '../db/index.ts'
import { openTestDatabase } from '../db/testing.ts'
import { events } from '../events/index.ts'
import { KV } from '../kv/index.ts'
import { BackgroundWrites, storeWaitingNow } from './index.ts'

const kv = new KV('test')
let folder: string
let other: DatabaseSync
let reports: (string | null)[]

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  folder = mkdtempSync(join(tmpdir(), 'tolvan-writes-'))
  openTestDatabase(join(folder, 'db'))
  other = new DatabaseSync(join(folder, 'db'))
  reports = []
  vi.spyOn(events, 'emit').mockImplementation((event, data) => {
    if ((event as unknown) === storageFailureChannel) reports.push((data as { reason: string | null }).reason)
  })
})
afterEach(() => {
  vi.useRealTimers()
  closeDatabase()
  if (other.isOpen) other.close()
  rmSync(folder, { recursive: true })
})

test('a value waits while the database is locked or full, without blocking, and is stored afterwards', () => {
  const writes = new BackgroundWrites<string>((key, value) => kv.setOrThrow(key, value))
  writes.set('a', 'old')
  other.exec('BEGIN IMMEDIATE')
  const start = performance.now()
  writes.set('a', 'between')
  writes.set('a', 'new')
  writes.set('b', 'new')
  vi.advanceTimersByTime(2000)
  expect(performance.now() - start).toBeLessThan(1000)
  expect([kv.getAll(), [...writes.waiting.keys()]]).toEqual([{ a: 'old' }, ['a', 'b']])
  other.exec('COMMIT')
  vi.advanceTimersByTime(2000)
  expect([kv.getAll(), writes.waiting.size]).toEqual([{ a: 'new', b: 'new' }, 0])
  expect(reports).toEqual(['database is locked', 'database is locked', null])

  const { page_count: pages } = sqlite().prepare('PRAGMA page_count').get() as { page_count: number }
  sqlite().exec(`PRAGMA max_page_count = ${pages}`)
  const long = 'x'.repeat(100_000)
  writes.set('a', long)
  expect([kv.get('a'), storeWaitingNow()]).toEqual(['new', 'database or disk is full'])
  sqlite().exec('PRAGMA max_page_count = 100000')
  expect([storeWaitingNow(), kv.get('a')]).toEqual([undefined, long])
})

test('a value that can never be stored is not tried for ever', () => {
  const writes = new BackgroundWrites<string>(id => {
    run(db.insertInto('tasks').values({ id, project_id: 'deleted', name: '', status: 'todo' }))
  })
  expectLogged(/A value cannot be stored/)
  writes.set('t', '')
  expect(writes.waiting.size).toBe(0)
})

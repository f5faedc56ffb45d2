import { beforeEach, expect, test, vi } from 'vitest'

import { closeDatabase, db, first, run } from '../db/index.ts'
import { freshDatabase } from '../db/testing.ts'
import { KV } from './kv.ts'

beforeEach(freshDatabase)

test('a namespace keeps JSON values of its own', () => {
  const [pr, prompts, longer] = [new KV('pr'), new KV('prompt-library'), new KV('pr;x')]
  for (const kv of [pr, prompts, longer]) kv.set('a', { list: [1] })
  pr.set('a', { list: [2] })
  pr.set('__proto__:b', null)
  run(db.insertInto('kv').values({ key: 'pr:broken', value: '{' }))

  expect(pr.get('a')).toEqual({ list: [2] })
  expect([pr.get('none'), pr.get('broken')]).toEqual([null, null])
  expect(Object.entries(pr.getAll())).toEqual([
    ['__proto__:b', null],
    ['a', { list: [2] }],
  ])
  const row = first(db.selectFrom('kv').select('updated_at').where('key', '=', 'pr:a'))
  expect(Math.abs(Number(row?.updated_at) - Date.now())).toBeLessThan(60_000)

  pr.del('a')
  expect(pr.get('a')).toBeNull()
  pr.clear()
  expect(pr.getAll()).toEqual({})
  expect([prompts.get('a'), longer.get('a')]).toEqual([{ list: [1] }, { list: [1] }])
})

test('a failed write is logged without its value, or thrown where the caller asks for it', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const kv = new KV('notes')
  closeDatabase()
  kv.set('key', 'private')
  kv.del('key')
  kv.clear()
  expect(error.mock.calls.map(([text]) => text as string)).toEqual([
    'Failed to set KV',
    'Failed to delete KV',
    'Failed to clear KV',
  ])
  expect(JSON.stringify(error.mock.calls)).not.toContain('private')
  expect(() => kv.setOrThrow('key', 'private')).toThrow('not open')
  expect(() => kv.get('key')).toThrow('not open')
})

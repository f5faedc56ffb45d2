import { beforeEach, expect, test } from 'vitest'

import { all, db, first, run, transaction } from './connection.ts'
import { freshDatabase } from './testing.ts'

beforeEach(freshDatabase)

const keys = () => all(db.selectFrom('kv').select('key').where('key', 'like', 'k%').orderBy('key')).map(row => row.key)
const insert = (key: string) => run(db.insertInto('kv').values({ key, value: '1' }))

test('a transaction is committed or rolled back as a whole, also a nested one', () => {
  transaction(() => {
    insert('k1')
    expect(() =>
      transaction(() => {
        insert('k2')
        transaction(() => insert('k3'))
        throw new Error('inner')
      }),
    ).toThrow('inner')
    transaction(() => insert('k4'))
  })
  expect(keys()).toEqual(['k1', 'k4'])

  expect(() =>
    transaction(() => {
      transaction(() => insert('k5'))
      throw new Error('outer')
    }),
  ).toThrow('outer')
  expect(() =>
    transaction(async () => {
      insert('k6')
      await Promise.resolve()
    }),
  ).toThrow('cannot wait')
  expect(keys()).toEqual(['k1', 'k4'])
})

test('queries run synchronously, and execute() is refused', async () => {
  const row = { id: 's', name: 'n', host: 'h', username: 'u', use_agent: true }
  expect(run(db.insertInto('ssh_connections').values(row))).toBe(1)
  expect(first(db.selectFrom('ssh_connections').select(['use_agent', 'port']))).toEqual({ use_agent: 1, port: 22 })
  expect(first(db.selectFrom('projects').selectAll())).toBeUndefined()
  await expect(db.selectFrom('projects').selectAll().execute()).rejects.toThrow('all(), first() or run()')
})

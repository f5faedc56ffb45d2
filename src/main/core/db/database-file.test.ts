import {
  closeSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'

import { closeDatabase, sqlite } from './connection.ts'
import { isDatabaseDamaged, planReplacement, resolveDatabasePath } from './database-file.ts'
import { initializeDatabase } from './initialize.ts'
import { MIGRATIONS } from './testing.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "tolvan-'file-"))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const path = () => resolveDatabasePath({ userDataPath: folder })
const current = () => join(folder, 'tolvan4.db')
const previous = () => join(folder, 'tolvan3.db')

function query(file: string, sql: string) {
  const database = new DatabaseSync(file)
  try {
    return database.prepare(sql).all()
  } finally {
    database.close()
  }
}

function makePrevious(tables = 'CREATE TABLE app_secrets (key, secret); INSERT INTO app_secrets VALUES (1, 2);') {
  const database = new DatabaseSync(previous())
  database.exec(`PRAGMA journal_mode = WAL; CREATE TABLE kv (key); INSERT INTO kv VALUES ('kept'); ${tables}`)
  database.close()
}

test('an environment variable names another file, and nothing is carried over to that', () => {
  makePrevious()
  const other = join(folder, 'other.db')
  vi.stubEnv('TOLVAN_DB_FILE', ` ${relative(process.cwd(), other)} `)
  expect(path()).toBe(other)
  expect(readdirSync(folder)).toEqual(['tolvan3.db'])
})

describe('the previous generation', () => {
  test('is carried over once, without its secrets', () => {
    vi.stubEnv('TOLVAN_DB_FILE', '  ')
    makePrevious()
    const before = readFileSync(previous())
    // What an interrupted start and a deleted database leave behind.
    mkdirSync(`${current()}.new`)
    writeFileSync(join(`${current()}.new`, 'tolvan4.db'), 'half a copy')
    writeFileSync(`${current()}-wal`, 'the log of another database')

    expect(path()).toBe(current())
    expect(readdirSync(folder).filter(name => name.startsWith('tolvan4'))).toEqual(['tolvan4.db'])
    expect(query(current(), 'SELECT * FROM kv')).toEqual([{ key: 'kept' }])
    expect(query(current(), 'SELECT * FROM app_secrets')).toEqual([])
    expect(readFileSync(previous())).toEqual(before)

    query(current(), 'DELETE FROM kv')
    path()
    expect(query(current(), 'SELECT * FROM kv')).toEqual([])
  })

  test('may have no secrets', () => {
    makePrevious('')
    expect(query(path(), 'SELECT * FROM kv')).toEqual([{ key: 'kept' }])
  })

  test('leaves no file under the current name when it cannot be read', () => {
    writeFileSync(previous(), 'this is no database, but it is long enough to look like one'.repeat(20))
    expect(path).toThrow(/tolvan3\.db.* not a database/)
    expect(readdirSync(folder)).toEqual(['tolvan3.db'])
  })
})

describe('a damaged database', () => {
  const start = () => initializeDatabase({ userDataPath: folder, migrationsPath: MIGRATIONS })
  const failure = () => {
    try {
      start()
    } catch (error) {
      return error
    }
    throw new Error('It can be opened')
  }
  afterEach(closeDatabase)

  test.each([
    ['other content', undefined],
    // The first page keeps its header.
    ['a damaged list of tables', 'sqlite_master'],
    ['a damaged table', 'projects'],
  ])('with %s is kept with its logs, and an empty one begins', (_, table) => {
    start()
    const root =
      sqlite()
        .prepare('SELECT rootpage FROM sqlite_master WHERE name = ?')
        .get(table ?? '')?.rootpage ?? 1
    closeDatabase()
    if (table === undefined) writeFileSync(current(), 'notes of a person'.repeat(500))
    else {
      const file = openSync(current(), 'r+')
      writeSync(file, Buffer.alloc(3996, 7), 0, 3996, (Number(root) - 1) * 4096 + (root === 1 ? 100 : 0))
      closeSync(file)
    }
    const damaged = readFileSync(current())
    writeFileSync(`${current()}-wal`, 'its log')
    expect(isDatabaseDamaged(failure())).toBe(true)

    writeFileSync(`${current()}-wal`, 'its log')
    makePrevious()
    const { keptPath, replace } = planReplacement({ userDataPath: folder })
    replace()
    start()
    expect(sqlite().prepare('SELECT * FROM projects').all()).toEqual([])
    expect(sqlite().prepare("SELECT * FROM kv WHERE key = 'kept'").all()).toEqual([])
    expect(readFileSync(keptPath)).toEqual(damaged)
    expect(readFileSync(`${keptPath}-wal`, 'utf8')).toBe('its log')
  })

  test('of the previous generation stays where it is', () => {
    writeFileSync(previous(), 'notes of a person'.repeat(500))
    expect(isDatabaseDamaged(failure())).toBe(true)
    const { keptPath, replace } = planReplacement({ userDataPath: folder })
    replace()
    start()
    expect(keptPath).toBe(previous())
    expect(readFileSync(previous(), 'utf8')).toContain('notes of a person')
  })
})

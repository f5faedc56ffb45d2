import { chmodSync, cpSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterEach, beforeEach, describe, expect, test } from 'vitest'

import { all, closeDatabase, db, openDatabase, run, sqlite } from './connection.ts'
import { initializeDatabase } from './initialize.ts'
import { runBundledMigrations } from './migrations.ts'
import { MIGRATIONS } from './testing.ts'

type Journal = { when: number; tag: string }[]
const journal = JSON.parse(readFileSync(join(MIGRATIONS, 'journal.json'), 'utf8')) as Journal

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-migrations-'))
})
afterEach(() => {
  closeDatabase()
  rmSync(folder, { recursive: true })
})

const start = (migrationsPath = MIGRATIONS) => initializeDatabase({ userDataPath: folder, migrationsPath })

/** The folder as it was when it held only the first migrations. */
function firstMigrations(count: number): string {
  const earlier = join(folder, 'migrations')
  cpSync(MIGRATIONS, earlier, { recursive: true })
  writeFileSync(join(earlier, 'journal.json'), JSON.stringify(journal.slice(0, count)))
  return earlier
}

const ROWS = `
  INSERT INTO ssh_connections (id, name, host, username) VALUES ('s', 'box', 'box.example', 'me');
  INSERT INTO projects (id, name, path, ssh_connection_id) VALUES ('p', 'Project', '/p', 's');
  INSERT INTO tasks (id, project_id, name, status, source_branch) VALUES
    ('t1', 'p', 'one', 'todo', 'main'),
    ('t2', 'p', 'two', 'todo', '{"type":"remote","branch":"dev","remote":{"name":"origin"}}'),
    ('t3', 'p', 'three', 'todo', '2024');
  INSERT INTO conversations (id, project_id, task_id, title) VALUES ('c', 'p', 't1', 'Talk');
  INSERT INTO terminals (id, project_id, task_id, name) VALUES ('x', 'p', 't1', 'Shell');
  INSERT INTO messages (id, conversation_id, content, sender) VALUES ('m', 'c', 'hello', 'user');
  INSERT INTO editor_buffers VALUES ('p:w:f', 'p', 'w', 'f', 'text', 1);
  INSERT INTO app_settings (key, value) VALUES ('theme', '"vodark"');
  INSERT INTO kv (key, value) VALUES ('pr:x', '1');
`
const KEPT = ['ssh_connections', 'projects', 'tasks', 'conversations', 'terminals', 'messages', 'editor_buffers']

const schema = () =>
  sqlite().prepare("SELECT name, sql FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY name").all()
const rowsOf = (table: string) => sqlite().prepare(`SELECT * FROM ${table} ORDER BY 1`).all()

describe('a file of an earlier version', () => {
  test.each(journal.map((_, index) => index + 1))('with %i migrations comes up to date with every row', count => {
    openDatabase(join(folder, 'tolvan4.db'))
    runBundledMigrations(firstMigrations(count))
    sqlite().exec(ROWS)
    const before = KEPT.map(rowsOf)
    closeDatabase()

    start()
    KEPT.forEach((table, index) => {
      const changed = table === 'tasks' && count < 4 ? { source_branch: expect.any(String) as string } : {}
      expect(rowsOf(table)).toMatchObject((before[index] ?? []).map(row => ({ ...row, ...changed })))
    })
    if (count < 4) {
      expect(all(db.selectFrom('tasks').select('source_branch').orderBy('id'))).toEqual([
        { source_branch: '{"type":"local","branch":"main"}' },
        { source_branch: '{"type":"remote","branch":"dev","remote":{"name":"origin"}}' },
        { source_branch: '{"type":"local","branch":"2024"}' },
      ])
    }
    expect(rowsOf('__drizzle_migrations').map(row => row.created_at)).toEqual(journal.map(entry => entry.when))
    expect(sqlite().prepare('PRAGMA foreign_key_check').all()).toEqual([])
    expect(sqlite().prepare('PRAGMA foreign_keys').get()).toEqual({ foreign_keys: 1 })

    const upgraded = schema()
    openDatabase(':memory:')
    runBundledMigrations(MIGRATIONS)
    expect(upgraded).toEqual(expect.arrayContaining(schema()))
  })

  test('keeps what it knew of tasks, which was stored as JSON', () => {
    openDatabase(join(folder, 'tolvan4.db'))
    runBundledMigrations(firstMigrations(journal.findIndex(({ tag }) => tag === '0013_task_facts')))
    sqlite().exec(ROWS)
    const store = (key: string, value: unknown) =>
      run(db.insertInto('kv').values({ key, value: typeof value === 'string' ? value : JSON.stringify(value) }))
    store('worktree-pool:p', '"it\'s \\"größe\\""')
    store('worktree-pool:gone', '"a deleted project"')
    store('task-folder:t1', '"/pool/one: 50%"')
    store('task-folder:t2', '{"damaged')
    store('task-folder:t3', 'null')
    store('task-folder:gone', '"/pool/of a deleted task"')
    const machine = { type: 'script', provisionCommand: 'make', terminateCommand: 'end "$ID"', remoteWorkspaceId: '7' }
    store('task-machine:gone', { ...machine, projectId: 'p', place: '["host",22]' })
    store('task-machine:t1', { terminateCommand: 'end' })
    const removal = { taskId: 'gone', projectId: 'p', taskBranch: 'b', isDeleted: true, isOwnBranch: false }
    store('task-removal:new', { id: 'new', ...removal, folder: '/f', mayDiscard: true })
    store('task-removal:old', { id: 'old', ...removal })
    store('task-removal:odd', [])
    store('session-removal:p:gone:talk', { projectId: 'p' })
    closeDatabase()

    start()
    expect(rowsOf('worktree_pools')).toEqual([{ project_id: 'p', folder_name: 'it\'s "größe"' }])
    expect(rowsOf('task_folders')).toEqual([{ task_id: 't1', folder: '/pool/one: 50%' }])
    expect(rowsOf('task_machines').map(row => Object.values(row))).toEqual([
      ['gone', 'p', '["host",22]', '7', 'end "$ID"'],
      ['t1', '', '', '', 'end'],
    ])
    expect(rowsOf('task_removals').map(row => Object.values(row))).toEqual([
      ['new', 'gone', 'p', 'b', '/f', 1, 0],
      ['old', 'gone', 'p', 'b', null, 1, 0],
    ])
    expect(rowsOf('session_removals')).toEqual([{ session_id: 'p:gone:talk', project_id: 'p' }])
    expect(rowsOf('kv').map(({ key }) => key)).toEqual(['fts_version', 'pr:x', 'task-folder:t2'])
    expect(sqlite().prepare('PRAGMA foreign_key_check').all()).toEqual([])
  })

  test('stays as it was when one migration fails, and goes on from there at the next start', () => {
    const broken = firstMigrations(journal.length)
    const last = journal.at(-1)?.tag
    const file = join(broken, `${last}.sql`)
    writeFileSync(file, 'ALTER TABLE nowhere ADD x text;')
    expect(() => start(broken)).toThrow(/no such table: nowhere .*tolvan4\.db/)

    const database = new DatabaseSync(join(folder, 'tolvan4.db'))
    expect(database.prepare('SELECT name FROM sqlite_master').all()).toHaveLength(2)
    database.close()

    rmSync(file)
    expect(() => start(broken)).toThrow(`Missing bundled SQL for migration: ${last}`)
    start()
    expect(rowsOf('__drizzle_migrations')).toHaveLength(journal.length)
  })

  test('of a later version is refused and left alone', () => {
    start().exec("INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', 9e12)")
    sqlite().exec('DROP TABLE search_index')
    closeDatabase()
    const before = readFileSync(join(folder, 'tolvan4.db'))
    expect(() => start()).toThrow('It belongs to a newer version')
    expect(() => sqlite()).toThrow('not open')
    expect(readFileSync(join(folder, 'tolvan4.db'))).toEqual(before)
  })
})

test('a file that is not a database is named in the error and left unchanged', () => {
  const file = join(folder, 'tolvan4.db')
  writeFileSync(file, 'notes of a person'.repeat(100))
  expect(() => start()).toThrow(`file is not a database (${file})`)
  expect(readFileSync(file, 'utf8')).toContain('notes of a person')
  expect(() => sqlite()).toThrow('not open')
})

test('only its owner can read the database, also when its files were there before', () => {
  const file = join(folder, 'tolvan4.db')
  // The file is still open, so its log stays.
  const database = new DatabaseSync(file)
  database.exec('PRAGMA journal_mode = WAL; CREATE TABLE t (a)')
  const files = [file, `${file}-wal`, `${file}-shm`]
  for (const each of files) chmodSync(each, 0o644)
  openDatabase(file)
  database.close()
  expect(files.map(each => statSync(each).mode & 0o777)).toEqual([0o600, 0o600, 0o600])
})

test('the migrations make exactly the tables and columns that the code knows', () => {
  start()
  const text = readFileSync(join(import.meta.dirname, 'schema.ts'), 'utf8').replaceAll(/\/\*\*.*?\*\//gs, '')
  const tables = [...text.matchAll(/^ {2}(\w+): \{(.*?)\}$/gms)].map(([, name = '', body = '']) => {
    const columns = [...body.matchAll(/(\w+): ([^;\n]+)/g)].map(([, column = '', type = '']) => {
      return `${name}.${column}${/null|Nullable/.test(type) ? ' or null' : ''}`
    })
    return { name, columns }
  })
  expect(tables.length).toBeGreaterThan(20)
  for (const { name, columns } of tables) {
    const found = sqlite().prepare(`PRAGMA table_info(${name})`).all() as {
      name: string
      notnull: number
      pk: number
    }[]
    const real = found.map(column => `${name}.${column.name}${column.notnull || column.pk ? '' : ' or null'}`)
    expect(columns.toSorted()).toEqual(real.toSorted())
  }
  const made = sqlite().prepare("SELECT name FROM sqlite_master WHERE type = 'table'").all() as { name: string }[]
  const others = made.map(({ name }) => name).filter(name => !tables.some(table => table.name === name))
  expect(others.filter(name => !/^(sqlite_|search_index|__drizzle)/.test(name))).toEqual([])
})

test('a search index of another version is rebuilt, a current one is kept', () => {
  const insert = "INSERT INTO search_index (item_type, item_id, title) VALUES ('task', 't', 'title')"
  start().exec(insert)
  start()
  expect(rowsOf('search_index')).toHaveLength(1)
  sqlite().exec("UPDATE kv SET value = '1' WHERE key = 'fts_version'")
  start()
  expect(rowsOf('search_index')).toHaveLength(0)
  expect(rowsOf('kv')).toMatchObject([{ key: 'fts_version', value: '3' }])
})

import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import { afterEach, expect, test } from 'vitest'

import { makeLegacyDatabase, makePreviousDatabase } from '../../../../tests/support/older-databases.ts'
import { closeDatabase, initializeDatabase, sqlite } from '../../core/db/index.ts'
import { MIGRATIONS } from '../../core/db/testing.ts'
import { initializeLegacyPort } from './index.ts'

const KILLS = Number(process.env.KILLS ?? 3)
/** About as long as the import takes. */
const LAST_KILL_MS = Number(process.env.LAST_KILL_MS ?? 600)

const root = mkdtempSync(join(tmpdir(), 'tolvan-interrupted-'))
afterEach(() => {
  closeDatabase()
  rmSync(root, { recursive: true })
})

const foldersAt = (name: string) => ({ userDataPath: join(root, name), migrationsPath: MIGRATIONS })

const importer = (name: string) => `
  const load = name => import(${JSON.stringify(join(import.meta.dirname, '..', '..'))} + name)
  const { initializeDatabase } = await load('/core/db/index.ts')
  const { initializeLegacyPort, legacyPortController } = await load('/legacy-port/import/index.ts')
  initializeDatabase(${JSON.stringify(foldersAt(name))})
  await initializeLegacyPort(${JSON.stringify(foldersAt(name))})
  process.stdout.write('ready')
  const { success } = await legacyPortController.runImport({ sources: ['v0', 'v1-beta'] })
  process.exit(success ? 0 : 1)
`

/** Runs an import in a process of its own, and may kill it some time after its start. Resolves with the exit code. */
async function runImport(name: string, killAfterMs?: number): Promise<unknown> {
  const program = spawn(process.execPath, ['--input-type=module', '-e', importer(name)], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  const closed = once(program, 'close')
  await once(program.stdout, 'data')
  if (killAfterMs !== undefined) {
    await sleep(killAfterMs)
    program.kill('SIGKILL')
  }
  return (await closed)[0]
}

/** Opens the database as the next start does, and returns what it has. */
async function read(name: string) {
  initializeDatabase(foldersAt(name))
  await initializeLegacyPort(foldersAt(name))
  const one = (sql: string) => Object.values(sqlite().prepare(sql).get() ?? {})[0]
  return {
    integrity: one('PRAGMA integrity_check'),
    status: one("SELECT value FROM kv WHERE key = 'legacyPort:status'"),
    projects: one('SELECT count(*) FROM projects'),
    tasks: one('SELECT count(*) FROM tasks'),
    conversations: one('SELECT count(*) FROM conversations'),
    copies: readdirSync(join(root, name)).filter(file => /import|legacy-port/.test(file)),
  }
}

const NOTHING = { integrity: 'ok', status: undefined, projects: 1, tasks: 0, conversations: 0, copies: [] }
const ALL = {
  integrity: 'ok',
  status: '"completed"',
  projects: 201,
  tasks: 5000,
  conversations: 20_000,
  copies: [expect.stringMatching(/^tolvan4\.db\.before-import-[^.]*\.\d+Z$/)],
}

test('a killed import has done all or nothing, and can be tried again', async () => {
  const first = foldersAt('0')
  mkdirSync(first.userDataPath)
  initializeDatabase(first)
  sqlite().exec("INSERT INTO projects (id, name, path) VALUES ('now', 'Now', '/now')")
  closeDatabase()
  makePreviousDatabase(first.userDataPath, "INSERT INTO projects (id, name, path) VALUES ('p', 'P', '/p')")
  makeLegacyDatabase(
    first.userDataPath,
    `CREATE TEMP TABLE n AS WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n LIMIT 20000) SELECT i FROM n;
     INSERT INTO projects (id, name, path) SELECT 'p' || i, 'Project ' || i, '/projects/' || i FROM n LIMIT 200;
     INSERT INTO tasks (id, project_id, name, branch)
       SELECT 't' || i, 'p' || (i % 200 + 1), 'Task ' || i, 'b' || i FROM n LIMIT 5000;
     INSERT INTO conversations (id, task_id, title, provider) SELECT 'c' || i, 't' || (i % 5000 + 1), 'Talk', 'claude' FROM n`,
  )
  const copies = Array.from({ length: KILLS }, (_, i) => String(i + 1))
  for (const name of copies) cpSync(first.userDataPath, join(root, name), { recursive: true })
  await Promise.all(copies.map((name, i) => runImport(name, (LAST_KILL_MS * (i + 1)) / KILLS)))

  for (const name of copies) {
    const found = await read(name)
    expect(found).toEqual(found.status === undefined ? NOTHING : ALL)
    closeDatabase()
  }
  expect(await runImport('1')).toBe(0)
  expect(await read('1')).toEqual(ALL)
})

import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { launchTolvan, type Tolvan } from '../support/tolvan.ts'

const MIGRATIONS = join(import.meta.dirname, '../../migrations')
const userData = mkdtempSync(join(tmpdir(), 'tolvan-memory-'))
let tolvan: Tolvan

/** Creates a database as the second version of the program left it. */
function makeOldDatabase(): void {
  const database = new DatabaseSync(join(userData, 'tolvan4.db'))
  database.exec('CREATE TABLE __drizzle_migrations (id INTEGER PRIMARY KEY, hash TEXT NOT NULL, created_at NUMERIC)')
  const journal = JSON.parse(readFileSync(join(MIGRATIONS, 'journal.json'), 'utf8')) as { when: number; tag: string }[]
  for (const { when, tag } of journal.slice(0, 2)) {
    database.exec(readFileSync(join(MIGRATIONS, `${tag}.sql`), 'utf8'))
    database.prepare("INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('', ?)").run(when)
  }
  database.exec(`
    INSERT INTO projects (id, name, path) VALUES ('p', 'Project', '/p');
    INSERT INTO tasks (id, project_id, name, status, source_branch) VALUES ('t', 'p', 'Task', 'todo', 'main');
  `)
  database.close()
}

beforeAll(async () => {
  makeOldDatabase()
  tolvan = await launchTolvan({ userData })
})
afterAll(async () => {
  await tolvan?.close()
  rmSync(userData, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 })
})

test('what the window stored is there again after the program was killed', async () => {
  const { notifications } = await tolvan.invoke('appSettings.getAll')
  await tolvan.invoke('appSettings.update', 'notifications', { ...notifications, sound: false })
  await tolvan.invoke('providerSettings.updateItem', 'claude', { extraArgs: '--verbose' })
  await tolvan.invoke('viewState.save', 'task:t', { tab: 'diff' })
  await tolvan.invoke('viewState.save', 'task:gone', { tab: 'diff' })
  await expect(tolvan.invoke('appSettings.update', 'notifications', { sound: 'loud' })).rejects.toThrow(
    'The setting "notifications" is not valid',
  )

  await tolvan.kill()
  await tolvan.restart()
  expect(await tolvan.invoke('appSettings.getWithMeta', 'notifications')).toMatchObject({
    value: { ...notifications, sound: false },
    overrides: { sound: false },
  })
  expect(await tolvan.invoke('providerSettings.getItem', 'claude')).toMatchObject({
    cli: 'claude',
    extraArgs: '--verbose',
  })
  const views = await tolvan.invoke('viewState.getAll')
  expect([views['task:t'], views['task:gone']]).toEqual([{ tab: 'diff' }, undefined])
})

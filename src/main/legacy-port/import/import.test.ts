import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'

// Loads all services, so that the import knows whose values it replaces.
import '../../router.ts'
import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { damageTable, makeLegacyDatabase, makePreviousDatabase } from '../../../../tests/support/older-databases.ts'
import { closeDatabase, initializeDatabase, sqlite } from '../../core/db/index.ts'
import { MIGRATIONS } from '../../core/db/testing.ts'
import { appSettingsService, settingEvents } from '../../core/settings/index.ts'
import { searchService } from '../../workspace/search/index.ts'
import { initializeLegacyPort, legacyPortController as port } from './controller.ts'

let folder: string
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "tolvan-'import-"))
  const folders = { userDataPath: folder, migrationsPath: MIGRATIONS }
  initializeDatabase(folders)
  await initializeLegacyPort(folders)
})
afterEach(() => {
  closeDatabase()
  rmSync(folder, { recursive: true })
})

const query = (sql: string) => sqlite().prepare(sql).all()
const column = (sql: string) => query(sql).map(row => Object.values(row)[0])
const keptCopies = () => readdirSync(folder).filter(name => name.includes('before-import'))

/** What a person has before the import: a project with a task, and what was set up at the first start. */
function fillCurrent(): void {
  sqlite().exec(`
    INSERT INTO projects (id, name, path) VALUES ('now', 'Now', '/now');
    INSERT INTO tasks (id, project_id, name, status) VALUES ('now-t', 'now', 'Task', 'todo');
    INSERT INTO task_machines VALUES ('gone', 'now', 'host:/x', 'm-1', 'release');
    INSERT INTO app_secrets VALUES ('tolvan-account-refresh-token', 'a'), ('tolvan-jira-token', 'b'), ('ssh:c:password', 'c');
    INSERT INTO kv (key, value) VALUES ('account:profile', '{}'), ('telemetry:enabled', '"false"'), ('jira:creds', '{}'),
      ('view-state:x', '1'), ('prompt-library:prompts', '["now"]'), ('pr:fullsync:x', '{}'),
      ('editor-buffer-base:x', '""'), ('any-service:x', '1')`)
  appSettingsService.update('interface', { ...appSettingsService.get('interface'), workMode: 'everyday' })
  appSettingsService.update('theme', 'vodark')
}

const KEPT_VALUES = [
  'account:profile',
  'any-service:x',
  'fts_version',
  'jira:creds',
  'legacyPort:status',
  'telemetry:enabled',
]

test('whoever starts afresh keeps the sign-in, connected services, the work mode and a copy of the data', async () => {
  fillCurrent()
  const before = query('SELECT * FROM tasks')
  const heard = vi.fn()
  onTestFinished(settingEvents.on('setting:changed', heard))
  expect(port.checkStatus()).toMatchObject({ hasImportSources: false, portStatus: null, hasExistingData: true })
  expect(await port.runImport({ sources: [] })).toEqual({ success: true })

  expect(port.checkStatus()).toMatchObject({ portStatus: 'wiped-beta', hasExistingData: false })
  expect(column('SELECT key FROM kv ORDER BY key')).toEqual(KEPT_VALUES)
  expect(column('SELECT key FROM app_secrets')).toEqual(['tolvan-account-refresh-token', 'tolvan-jira-token'])
  expect(column('SELECT task_id FROM task_machines')).toEqual(['gone'])
  expect(appSettingsService.getAll()).toMatchObject({ theme: null, interface: { workMode: 'everyday' } })
  expect(heard).toHaveBeenCalledWith('theme')
  expect(searchService.search({ query: 'Task' })).toEqual([])

  const copy = new DatabaseSync(join(folder, keptCopies()[0]!))
  expect(copy.prepare('SELECT * FROM tasks').all()).toEqual(before)
  copy.close()

  // An import that has ended is never repeated.
  fillCurrentAgain()
  expect(await port.runImport({ sources: [] })).toEqual({ success: true })
  expect(column('SELECT id FROM projects')).toEqual(['later'])
})

test('sources that do not exist change nothing', async () => {
  fillCurrent()
  expect(await port.runImport({ sources: ['v2' as 'v0'] })).toEqual({ success: true })
  expect(port.checkStatus()).toMatchObject({ portStatus: 'skipped-legacy', hasExistingData: true })
  expect(column('SELECT id FROM tasks')).toEqual(['now-t'])
})

function fillCurrentAgain(): void {
  sqlite().exec("INSERT INTO projects (id, name, path) VALUES ('later', 'Later', '/later')")
}

const PREVIOUS = `
  INSERT INTO projects (id, name, path) VALUES ('p', 'App', '/app');
  INSERT INTO project_remotes VALUES ('p', 'origin', 'https://github.com/Foo/Bar');
  INSERT INTO project_tags VALUES ('p', 'work');
  INSERT INTO tasks (id, project_id, name, status, task_branch) VALUES ('t', 'p', 'Old task', 'todo', 'x');
  INSERT INTO tasks (id, project_id, name, status) VALUES ('orphan', 'deleted', 'Orphan', 'todo');
  INSERT INTO conversations (id, project_id, task_id, title) VALUES ('c', 'p', 't', 'Talk'), ('d', 'p', 'none', 'Lost');
  INSERT INTO messages (id, conversation_id, content, sender) VALUES ('m', 'd', '', 'x');
  INSERT INTO pull_requests (url, provider, repository_url, base_ref_name, base_ref_oid, head_repository_url,
    head_ref_name, head_ref_oid, title, status, author_user_id)
    VALUES ('u', 'github', 'https://github.com/Foo/Bar', '', '', 'https://github.com/Foo/Bar', '', '', 'PR', 'open', 'who');
  INSERT INTO app_settings (key, value) VALUES ('theme', '"volight"'), ('interface', '{"workMode":"dev"}');
  INSERT INTO app_secrets VALUES ('tolvan-github-token', 'unreadable');
  INSERT INTO kv (key, value) VALUES ('prompt-library:prompts', '["old"]'), ('view-state:y', '2');`

test('the data of the previous version is copied as this version needs it', async () => {
  fillCurrent()
  makePreviousDatabase(folder, PREVIOUS)
  expect(await port.runImport({ sources: ['v1-beta'] })).toEqual({ success: true })

  expect(port.checkStatus()).toMatchObject({ portStatus: 'kept-beta', hasBetaDb: true, hasLegacyDb: false })
  expect(column('SELECT id FROM projects')).toEqual(['p'])
  expect(column('SELECT id FROM tasks')).toEqual(['t'])
  expect(column('SELECT id FROM conversations')).toEqual(['c'])
  expect(column('SELECT id FROM messages')).toEqual([])
  expect(column('SELECT tag FROM project_tags')).toEqual(['work'])
  expect(column('SELECT remote_url FROM project_remotes')).toEqual(['https://github.com/foo/bar'])
  expect(query('SELECT repository_url AS url, author_user_id AS who FROM pull_requests')).toEqual([
    { url: 'https://github.com/foo/bar', who: null },
  ])
  expect(column('SELECT key FROM kv ORDER BY key')).toEqual([...KEPT_VALUES, 'prompt-library:prompts'].toSorted())
  expect(column("SELECT value FROM kv WHERE key = 'prompt-library:prompts'")).toEqual(['["old"]'])
  expect(column('SELECT key FROM app_secrets')).toEqual(['tolvan-account-refresh-token', 'tolvan-jira-token'])
  expect(appSettingsService.getAll()).toMatchObject({ theme: 'volight', interface: { workMode: 'everyday' } })
  expect(searchService.search({ query: 'old' })).toMatchObject([{ id: 't' }])
  expect(query('PRAGMA foreign_keys')).toEqual([{ foreign_keys: 1 }])
  expect(readdirSync(folder).filter(name => name.startsWith('legacy-port'))).toEqual([])
})

test('rows that the current tables refuse are reported', async () => {
  makePreviousDatabase(folder, 'DROP INDEX idx_projects_path; ALTER TABLE tasks RENAME TO jobs')
  const previous = new DatabaseSync(join(folder, 'tolvan3.db'))
  previous.exec("INSERT INTO projects (id, name, path) VALUES ('p', 'A', '/a'), ('q', 'B', '/a')")
  previous.close()
  expectLogged(/tolvan3.db could not be migrated/, /projects: 1 of 2 rows could not be copied/)
  expect(await port.runImport({ sources: ['v1-beta'] })).toEqual({ success: true })
  expect(column('SELECT id FROM projects')).toEqual(['p'])
})

const UUID = '6f1c1a52-3c0e-4b7e-9d59-0a1b2c3d4e5f'

describe('the first generation', () => {
  test('brings its connections, projects, tasks, conversations and settings', async () => {
    const app = join(folder, "it's; DROP TABLE projects")
    mkdirSync(app)
    const path = app.replaceAll("'", "''")
    makeLegacyDatabase(
      folder,
      `INSERT INTO ssh_connections (id, name, host, port, username, auth_type, use_agent) VALUES
         ('s1', 'Box', 'BOX', '2222', 'Ops', 'key', 1), ('s2', 'Box', 'box', 2222, 'ops', NULL, 0),
         ('s3', 'Box', 'other', NULL, 'ops', NULL, NULL), ('unused', 'Unused', 'unused', 22, 'ops', NULL, 0);
       INSERT INTO projects (id, name, path, is_remote, remote_path, ssh_connection_id, updated_at) VALUES
         ('local', 'x''); DROP TABLE tasks;--', '${path}', NULL, NULL, NULL, '2025-01-02 03:04:05'),
         ('same', 'Same folder', '${path}/', 0, NULL, NULL, NULL),
         ('ssh', NULL, NULL, '1', '${path}', 's1', NULL), ('ssh2', 'Other host', '', 1, '${path}', 's3', NULL),
         ('lost', 'Lost', '/lost', 1, '/lost', 'none', NULL);
       INSERT INTO tasks (id, project_id, name, status, branch, path, use_worktree, archived_at, updated_at) VALUES
         ('archived', 'local', 'Archived', ' Completed ', 'x', NULL, 1, '2025-01-01', '1'),
         ('own', 'local', NULL, 'RUNNING', 'x', NULL, 1, ' ', '2'),
         ('here', 'local', 'Here', 'review', 'main', '${path}', NULL, NULL, '3'),
         ('there', 'ssh', 'There', NULL, NULL, NULL, NULL, NULL, '4'), ('none', 'lost', 'None', NULL, NULL, 'x', 0, NULL, NULL);
       INSERT INTO conversations (id, task_id, title, provider, created_at) VALUES
         ('conv-own-1712345678901', 'own', 'Main', 'claude', '5'), ('second', 'own', NULL, 'Claude', '5'),
         ('of-archived', 'archived', 'Earlier', 'codex', '5'), ('of-none', 'none', 'None', 'codex', '5')`,
    )
    writeFileSync(join(folder, 'pty-session-map.json'), JSON.stringify({ 'claude-main-own': { uuid: UUID } }))
    writeFileSync(
      join(folder, 'settings.json'),
      JSON.stringify({
        repository: { branchPrefix: ' me ', pushOnCreate: 'no' },
        notifications: { sound: false, soundFocusMode: 'never' },
        interface: { theme: 'dark-black' },
        defaultProvider: 'nobody',
        tasks: [],
      }),
    )
    expect(port.getPreview()).toMatchObject({
      sources: { v0: { available: true, projects: 4, tasks: 5 }, v1Beta: { available: false, projects: 0, tasks: 0 } },
      conflicts: [],
    })
    expectLogged(
      /skipping SSH row with unknown connection/,
      /resume uuid collides/,
      /a setting was refused.*defaultAgent/s,
    )
    expect(await port.runImport()).toEqual({ success: true })

    expect(port.checkStatus().portStatus).toBe('completed')
    expect(
      query('SELECT id, name, host, port, username, auth_type AS auth, use_agent AS agent FROM ssh_connections'),
    ).toEqual([
      { id: 's1', name: 'Box', host: 'BOX', port: 2222, username: 'Ops', auth: 'key', agent: 1 },
      { id: 's3', name: 'Box (legacy)', host: 'other', port: 22, username: 'ops', auth: 'agent', agent: 0 },
    ])
    expect(query('SELECT id, name, path, ssh_connection_id AS host FROM projects')).toEqual([
      { id: 'local', name: "x'); DROP TABLE tasks;--", path: app, host: null },
      { id: 'ssh', name: "it's; DROP TABLE projects", path: app, host: 's1' },
      { id: 'ssh2', name: 'Other host', path: app, host: 's3' },
    ])
    expect(query('SELECT id, name, status, source_branch AS source, task_branch AS branch FROM tasks')).toEqual([
      { id: 'own', name: 'x', status: 'in_progress', source: null, branch: 'x' },
      { id: 'here', name: 'Here', status: 'review', source: '{"type":"local","branch":"main"}', branch: null },
      { id: 'there', name: 'There', status: 'todo', source: null, branch: null },
    ])
    expect(
      query('SELECT id, task_id AS task, title, provider, is_initial_conversation AS first FROM conversations'),
    ).toEqual([
      { id: UUID, task: 'own', title: 'Main', provider: 'claude', first: 1 },
      {
        id: expect.stringMatching(/^[\da-f-]{36}$/),
        task: 'own',
        title: 'Legacy conversation second',
        provider: 'claude',
        first: 0,
      },
      { id: 'of-archived', task: 'own', title: 'Earlier', provider: 'codex', first: 0 },
    ])
    expect(appSettingsService.getAll()).toMatchObject({
      localProject: { branchPrefix: 'me', pushOnCreate: true },
      notifications: { sound: false, soundFocusMode: 'always' },
      theme: 'vodark',
      defaultAgent: 'claude',
    })
  })

  test('may lack tables and columns', async () => {
    const legacy = new DatabaseSync(join(folder, 'tolvan.db'))
    legacy.exec(`CREATE TABLE projects (id, Name, path); INSERT INTO projects VALUES (7, 'ignored', '/'), (8, '', ' ');
      CREATE TABLE tasks (id, project_id); INSERT INTO tasks VALUES ('0123456789', 7), (NULL, 7)`)
    legacy.close()
    expectLogged(/skipping local row with missing path/)
    expect(await port.runImport()).toEqual({ success: true })
    expect(query('SELECT id, name FROM projects')).toEqual([{ id: '7', name: 'Legacy Project 7' }])
    expect(query('SELECT name, status, task_branch AS branch FROM tasks')).toEqual([
      { name: 'Legacy Task 01234567', status: 'todo', branch: null },
    ])
  })

  test.each([
    [
      'a damaged table',
      () => damageTable(join(folder, 'tolvan.db'), 'conversations'),
      /The conversations in .*tolvan.db cannot be read: .*malformed/,
    ],
    [
      'a file that is no database',
      () => {
        const path = join(folder, 'tolvan.db')
        rmSync(path)
        writeFileSync(path, 'no database'.repeat(500))
        return () => {
          rmSync(path)
          makeLegacyDatabase(folder, LEGACY)
        }
      },
      /tolvan.db cannot be read: .*not a database/,
    ],
  ])('%s leaves everything as it was, and the import can be tried again', async (_, damage, reason) => {
    fillCurrent()
    makePreviousDatabase(folder, PREVIOUS)
    makeLegacyDatabase(folder, LEGACY)
    const tables = ['projects', 'tasks', 'conversations', 'kv', 'app_secrets', 'app_settings', 'search_index']
    const read = () => tables.map(table => query(`SELECT * FROM ${table}`))
    const before = read()
    const repair = damage()
    allowLogged(/failed to read preview counts/)
    // The other source is shown as it is, or the person would give it up.
    const { v0, v1Beta } = port.getPreview().sources
    expect(v1Beta).toEqual({ available: true, projects: 1, tasks: 1 })
    expect(v0.projects > 0 || v0.problem).toBeTruthy()
    expectLogged(/aborted|import failed/)
    expect(await port.runImport({ sources: ['v0', 'v1-beta'] })).toEqual({
      success: false,
      error: expect.stringMatching(reason),
    })
    expect(read()).toEqual(before)
    expect(port.checkStatus().portStatus).toBeNull()
    expect(query('PRAGMA foreign_keys')).toEqual([{ foreign_keys: 1 }])
    expect(keptCopies()).toEqual([])

    repair()
    expect(await port.runImport({ sources: ['v0'] })).toEqual({ success: true })
    expect(column('SELECT id FROM projects')).toEqual(['old'])
  })
})

const LEGACY = `
  INSERT INTO projects (id, name, path, git_remote) VALUES ('old', 'Old', '/old', 'git@github.com:Foo/Bar.git');
  INSERT INTO tasks (id, project_id, name, branch) VALUES ('old-t', 'old', 'Task', 'y');
  INSERT INTO conversations (id, task_id) VALUES ('old-c', 'old-t')`
const KEY = 'git:https://github.com/foo/bar'

describe('projects in both versions', () => {
  beforeEach(() => makePreviousDatabase(folder, PREVIOUS))
  const projects = () => column('SELECT id FROM projects ORDER BY id')

  test.each([
    ['the previous version stays without a choice', {}, ['p']],
    ['the older one takes its place', { [KEY]: 'v0' as const }, ['old']],
  ])('%s', async (_, conflictChoices, left) => {
    makeLegacyDatabase(folder, LEGACY)
    expect(port.getPreview().conflicts).toMatchObject([
      { identityKey: KEY, kind: 'local', v0: { path: '/old', taskCount: 1 }, v1Beta: { path: '/app', taskCount: 1 } },
    ])
    expect(await port.runImport({ sources: ['v0', 'v1-beta'], conflictChoices })).toEqual({ success: true })
    expect(projects()).toEqual(left)
    expect(column('SELECT project_id FROM tasks')).toEqual(left)
    expect(column('SELECT project_id FROM conversations')).toEqual(left)
    expect(query('SELECT * FROM project_tags')).toHaveLength(left[0] === 'p' ? 1 : 0)
  })

  test('neither of two older projects is lost if one of them replaces the current one', async () => {
    makeLegacyDatabase(folder, `${LEGACY}; INSERT INTO projects (id, name, path) VALUES ('twin', 'Twin', '/app')`)
    const conflictChoices = { [KEY]: 'v0', 'local:/app': 'v1-beta' } as const
    expect(await port.runImport({ sources: ['v0', 'v1-beta'], conflictChoices })).toEqual({ success: true })
    expect(projects()).toEqual(['old', 'twin'])
  })

  test('the same path on another machine is another project', async () => {
    makeLegacyDatabase(
      folder,
      `INSERT INTO ssh_connections (id, host, username) VALUES ('s', 'box', 'me');
       INSERT INTO projects (id, is_remote, remote_path, ssh_connection_id) VALUES ('far', 1, '/app', 's')`,
    )
    expect(port.getPreview().conflicts).toEqual([])
    expect(await port.runImport({ sources: ['v0', 'v1-beta'] })).toEqual({ success: true })
    expect(projects()).toEqual(['far', 'p'])
  })
})

test('two imports at the same time do not mix', async () => {
  makeLegacyDatabase(folder, LEGACY)
  expectLogged(/already running/)
  const [first, second] = await Promise.all([port.runImport(), port.runImport({ sources: [] })])
  expect(first).toEqual({ success: true })
  expect(second).toEqual({ success: false, error: 'An import is already running.' })
  expect(column('SELECT id FROM projects')).toEqual(['old'])
})

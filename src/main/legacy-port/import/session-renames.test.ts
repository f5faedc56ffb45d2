/*
 * Runs the import against a real tmux server in a temporary folder, and checks that a running
 * agent gets the session name by which its imported conversation looks for it. Each test begins
 * with one tmux session, an older database and a map of terminals, all made before the port
 * starts. The tests then import, and compare the sessions and the process id with those from
 * before.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { makeLegacyDatabase } from '../../../../tests/support/older-databases.ts'
import { makeTmuxSessionName } from '../../agents/programs/index.ts'
import { closeDatabase, initializeDatabase } from '../../core/db/index.ts'
import { MIGRATIONS } from '../../core/db/testing.ts'
import { initializeLegacyPort, legacyPortController as port } from './controller.ts'

let folder: string
const start = async () => {
  const folders = { userDataPath: folder, migrationsPath: MIGRATIONS }
  initializeDatabase(folders)
  await initializeLegacyPort(folders)
}
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-renames-'))
  // The server's socket lies in this folder, which keeps the tests away from the person's own
  // sessions. So this comes before the first call of tmux.
  vi.stubEnv('TMUX_TMPDIR', folder)
  // The older program's agents: one for the task "v1.2", and none for the task "v1".
  execFileSync('tmux', ['new-session', '-d', '-s', 'tolvan-codex-main-v1.2', 'exec cat'])
  makeLegacyDatabase(
    folder,
    `INSERT INTO projects (id, name, path) VALUES ('p', 'P', '/p');
     INSERT INTO tasks (id, project_id) VALUES ('v1', 'p'), ('v1.2', 'p');
     INSERT INTO conversations (id, task_id, provider) VALUES ('a', 'v1', 'codex'), ('b', 'v1.2', 'codex')`,
  )
  // Both tasks have an entry, but only v1.2 has a session. tmux also accepts the beginning of a
  // name as a target, so a loose lookup for v1 would hit the session of v1.2.
  writeFileSync(join(folder, 'pty-session-map.json'), '{"codex-main-v1":{},"codex-main-v1.2":{}}')
  await start()
})
afterEach(() => {
  closeDatabase()
  vi.unstubAllEnvs()
  // The stubbed variable is already reset here, so the folder is passed again to reach the same
  // server.
  spawnSync('tmux', ['kill-server'], { env: { ...process.env, TMUX_TMPDIR: folder } })
  rmSync(folder, { recursive: true })
})

const sessions = () =>
  execFileSync('tmux', ['list-sessions', '-F', '#{session_name} #{pane_pid}'], { encoding: 'utf8' })
const pid = () => sessions().trim().split(' ')[1]
const name = makeTmuxSessionName('p:v1.2:b')

test('a conversation finds its agent, which goes on in tmux', async () => {
  const agent = pid()
  expect(await port.runImport()).toEqual({ success: true })
  expect(sessions()).toBe(`${name} ${agent}\n`)
  // Its clock would count as new output of the agent.
  expect(execFileSync('tmux', ['show-options', '-t', `=${name}:`, 'status'], { encoding: 'utf8' })).toBe('status off\n')
})

test('tmux that does not answer delays the import only shortly, and the agent is found after the next start', async () => {
  const agent = pid()
  const { PATH } = process.env
  writeFileSync(join(folder, 'tmux'), '#!/bin/sh\nexec sleep 1000')
  chmodSync(join(folder, 'tmux'), 0o755)
  vi.stubEnv('PATH', `${folder}:${PATH}`)
  expectLogged(/tmux does not answer/)
  expect(await port.runImport()).toEqual({ success: true })
  vi.stubEnv('PATH', PATH)

  // The renames are still noted, and starting again on the same folder finishes them without a
  // second import.
  closeDatabase()
  await start()
  expect(sessions()).toBe(`${name} ${agent}\n`)
})

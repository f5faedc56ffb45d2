import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, expect, test } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { SshExecutionContext } from '../../host/exec/index.ts'
import { SshFileSystem } from '../../host/fs/index.ts'
import { SshClientProxy } from '../../host/ssh/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'
import { SshProjectSettingsProvider } from './ssh-settings.ts'

const root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-remote-config-')))
const project = join(root, 'app')
const file = join(project, '.tolvan.json')
const proxy = new SshClientProxy()
let sshd: Sshd

beforeAll(async () => {
  mkdirSync(project)
  sshd = await startSshd()
  await connectTestHost(sshd, proxy)
})
afterAll(async () => {
  await sshd.close()
  rmSync(root, { recursive: true })
})

const open = (ctx = new SshExecutionContext(proxy, { root: project })) =>
  new SshProjectSettingsProvider(new SshFileSystem(proxy, project), 'main', new SshFileSystem(proxy, '/'), project, ctx)

test("a worktree directory is one of the host's, and an unusable one never stops a project", async () => {
  expectLogged(/SshProjectSettingsProvider: inaccessible worktreeDirectory, falling back to/)
  const settings = open()
  expect(await settings.getWorktreeDirectory()).toBe(join(project, '.tolvan/worktrees'))
  expect(await settings.update({ worktreeDirectory: '~/wt' })).toMatchObject({ success: true })
  const { worktreeDirectory } = JSON.parse(readFileSync(file, 'utf8'))
  expect(worktreeDirectory).toBe(join(sshd.home, 'wt'))
  expect(await settings.getWorktreeDirectory()).toBe(worktreeDirectory)

  const homeless = new SshExecutionContext(proxy, { root: join(root, 'gone') })
  const invalid = { success: false, error: { type: 'invalid-worktree-directory' } }
  expect(await open(homeless).update({ worktreeDirectory: '~/wt' })).toMatchObject(invalid)
  writeFileSync(join(root, 'taken'), '')
  writeFileSync(file, '{ "worktreeDirectory": "../taken/wt" }')
  expect(await settings.getWorktreeDirectory()).toBe(join(project, '.tolvan/worktrees'))
})

test('saving over a malformed file keeps a copy of its text', async () => {
  expectLogged(/\.tolvan\.json \(ssh\) could not be parsed/)
  writeFileSync(file, '{ "scripts": { "setup": "npm ci" }, }')
  expect(await open().update({ tmux: true })).toMatchObject({ success: true })
  expect(readdirSync(project)).toContain('.tolvan.invalid.json')
  expect(await open().get()).toMatchObject({ tmux: true })
})

import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'

import { allowLogged, expectLogged } from '../../../../tests/support/logs.ts'
import { TestRepository } from '../../../../tests/support/repositories.ts'
import { startSshd, type Sshd } from '../../../../tests/support/sshd.ts'
import { openSshProject } from '../../../../tests/support/worktree-project.ts'
import { SshClientProxy } from '../../host/ssh/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'

// A connection that is cut can be reset, or just end.
allowLogged(/SshConnectionManager: connection error/)

const root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-remote-worktrees-')))
const proxy = new SshClientProxy()
let sshd: Sshd
let repository: TestRepository
let project: Awaited<ReturnType<typeof openSshProject>>

beforeAll(async () => {
  sshd = await startSshd()
  vi.stubEnv('HOME', sshd.home)
  await connectTestHost(sshd, proxy)
})
afterAll(async () => {
  vi.unstubAllEnvs()
  await sshd.close()
  rmSync(root, { recursive: true })
})
beforeEach(async () => {
  // A name that a shell would split and expand.
  repository = TestRepository.create(mkdtempSync(join(root, `$(touch x) 'a" b`)))
  repository.commit('first', { 'a.txt': 'a\n', '.gitignore': '.env\n' })
  repository.write({ '.env': 'KEY=1', '.tolvan.json': '{}' })
  project = await openSshProject(repository, proxy, 'my app')
})
const main = { type: 'local', branch: 'main' } as const

test('worktrees are created, found and removed, and ignored by the repository', async () => {
  expectLogged(/WorktreePool: kept a worktree/)
  const { worktrees, pool } = project
  const folder = join(pool, 'tolvan/fix')
  expect(await worktrees.checkoutBranchWorktree(main, 'tolvan/fix')).toEqual({ success: true, data: folder })
  expect(await worktrees.getWorktree('tolvan/fix')).toBe(folder)
  expect(readdirSync(folder).toSorted()).toEqual(['.env', '.git', '.gitignore', '.tolvan.json', 'a.txt'])
  expect(repository.git('status', '--porcelain')).toBe('?? .tolvan.json')

  writeFileSync(join(folder, '.env'), 'KEY=mine')
  expect(await worktrees.removeWorktree(folder)).toBe('kept')
  writeFileSync(join(folder, '.env'), 'KEY=1')
  expect(await worktrees.removeWorktree(folder)).toBe('gone')
  expect(readdirSync(join(pool, 'tolvan'))).toEqual([])

  TestRepository.create(join(pool, 'taken/by/another'))
  expect(await worktrees.checkoutBranchWorktree(main, 'taken')).toEqual({
    success: true,
    data: join(`${pool}-12345678`, 'taken'),
  })

  const elsewhere = mkdtempSync(join(root, 'elsewhere-'))
  symlinkSync(elsewhere, join(pool, 'linked'))
  expect(await worktrees.checkoutBranchWorktree(main, 'linked/fix')).toEqual({
    success: true,
    data: join(`${pool}-12345678`, 'linked/fix'),
  })
  expect(readdirSync(elsewhere)).toEqual([])
})

test('work that git ignores is not overlooked when the host refuses one command', async () => {
  expectLogged(/WorktreeService: failed to remove a worktree/)
  repository.commit('ignore', { '.gitignore': '.env*\n' })
  const { worktrees, pool } = project
  await worktrees.checkoutBranchWorktree(main, 'fix')
  writeFileSync(join(pool, 'fix/.env.test.local'), 'KEY=mine')
  const { exec } = proxy
  const refusing = vi.spyOn(proxy, 'exec').mockImplementation(async (command, ...options) => {
    if (command.includes('for f in')) throw new Error('Channel open failure: open failed')
    return exec.call(proxy, command, ...options)
  })
  expect(await worktrees.removeWorktree(join(pool, 'fix'))).toBe('failed')
  expect(refusing).toHaveBeenCalled()
  refusing.mockRestore()
  expect(readFileSync(join(pool, 'fix/.env.test.local'), 'utf8')).toBe('KEY=mine')
})

test('a connection that breaks loses nothing, whenever it does', async () => {
  allowLogged(
    /WorktreeService: failed to remove a worktree/,
    /Failed to write \.tolvan\.json \(ssh\)/,
    // Preserved files are looked up while git makes the worktree, so the cut can end both.
    /WorktreeService: failed to copy preserved files/,
    /A file cannot be copied to new worktrees/,
  )
  const { worktrees, pool } = project
  const folder = join(pool, 'fix')
  await worktrees.checkoutBranchWorktree(main, 'fix')
  writeFileSync(join(folder, 'new.txt'), 'work')
  await sshd.cut()
  await expect(worktrees.getWorktree('fix')).rejects.toThrow()
  expect(await worktrees.checkoutExistingBranch('fix')).toMatchObject({ error: { type: 'worktree-setup-failed' } })
  expect(await worktrees.removeWorktree(folder, { discardWork: true })).toBe('failed')
  expect(await project.settings.update({ tmux: true })).toMatchObject({ success: false })
  await connectTestHost(sshd, proxy)
  expect(await worktrees.getWorktree('fix')).toBe(folder)
  expect(readFileSync(join(folder, 'new.txt'), 'utf8')).toBe('work')
  expect(await project.settings.get()).not.toHaveProperty('tmux')

  // Git is killed while it writes the files of a new worktree.
  const started = join(root, 'started')
  repository.write({ '.git/info/attributes': 'a.txt filter=slow\n' })
  repository.git('config', 'filter.slow.smudge', `touch '${started}'; sleep 100`)
  const making = worktrees.checkoutBranchWorktree(main, 'interrupted')
  await vi.waitFor(() => expect(existsSync(started)).toBe(true), { timeout: 30_000 })
  await sshd.cut()
  expect(await making).toMatchObject({ error: { type: 'worktree-setup-failed' } })
  await connectTestHost(sshd, proxy)
  repository.git('config', 'filter.slow.smudge', 'cat')
  expect(await worktrees.getWorktree('interrupted')).toBeUndefined()
  expect(await worktrees.checkoutBranchWorktree(main, 'interrupted')).toMatchObject({ success: true })
  expect(readFileSync(join(pool, 'interrupted/a.txt'), 'utf8')).toBe('a\n')
})

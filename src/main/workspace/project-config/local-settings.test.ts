import { execFile } from 'node:child_process'
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { afterAll, beforeEach, expect, test, vi } from 'vitest'

import { DEFAULT_PRESERVE_PATTERNS } from '#shared/project-settings.ts'

import { log } from '../../core/log/index.ts'
import { LocalProjectSettingsProvider } from './local-settings.ts'

const root = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-config-')))
afterAll(() => rmSync(root, { recursive: true }))

let project: string
let settings: LocalProjectSettingsProvider
const warn = vi.spyOn(log, 'warn').mockImplementation(() => {})

beforeEach(() => {
  warn.mockClear()
  project = mkdtempSync(join(root, 'project-'))
  settings = new LocalProjectSettingsProvider(project, 'trunk', () => join(root, 'default'))
})

const file = () => join(project, '.tolvan.json')
const write = (content: unknown) => writeFileSync(file(), JSON.stringify(content))
const saved = () => JSON.parse(readFileSync(file(), 'utf8'))

test('a project without a file has the defaults', async () => {
  expect(await settings.get()).toEqual({ preservePatterns: DEFAULT_PRESERVE_PATTERNS })
  expect(await settings.getRemote()).toBe('origin')
  expect(await settings.getDefaultBranch()).toBe('trunk')
  expect(await settings.getWorktreeDirectory()).toBe(join(root, 'default'))
})

test.each([
  ['develop', 'develop'],
  [{ name: 'main', remote: true }, 'main'],
  ['', 'trunk'],
])('the default branch %j is %s', async (defaultBranch, name) => {
  write({ defaultBranch })
  expect(await settings.getDefaultBranch()).toBe(name)
  expect(warn).not.toHaveBeenCalled()
})

test.each([
  { tmux: 'yes', shellSetup: 'x' },
  { defaultBranch: { name: 'main', remote: false } },
  { customScripts: [{ name: '', command: 'ls' }] },
])('one wrong value makes all of %j invalid', async content => {
  write(content)
  expect(await settings.get()).toEqual({ preservePatterns: DEFAULT_PRESERVE_PATTERNS })
  expect(warn).toHaveBeenCalledWith(`Failed to parse ${file()}, using defaults`, expect.anything())
})

test('an existing file that cannot be read is an error, and does not lead to the defaults', async () => {
  mkdirSync(file())
  await expect(settings.get()).rejects.toThrow('is a directory')
  await expect(settings.getWorktreeDirectory()).rejects.toThrow('is a directory')
  expect(await settings.update({})).toMatchObject({ success: false, error: { type: 'error' } })
})

test('a device in the place of the file is an error, and its bytes are not read', async () => {
  symlinkSync('/dev/zero', file())
  await expect(settings.get()).rejects.toThrow('Not a regular file')
})

test('saving writes the checked record, in the order of the form', async () => {
  const record = { other: 1, remote: 'upstream', tmux: true, preservePatterns: [], worktreeDirectory: ' ' }
  expect(await settings.update(record)).toMatchObject({ success: true })
  expect(readFileSync(file(), 'utf8')).toBe('{\n  "preservePatterns": [],\n  "tmux": true,\n  "remote": "upstream"\n}')
  await settings.update({})
  expect(saved()).toEqual({ preservePatterns: DEFAULT_PRESERVE_PATTERNS })
})

test('on a full disk the old settings stay', async () => {
  write({ scripts: { setup: 'npm ci' } })
  // A limit on the size of files fails like a full disk.
  const line = `trap '' XFSZ; ulimit -f 4; exec "$0" --input-type=module -e "$1"`
  const script = `
    import { LocalProjectSettingsProvider } from ${JSON.stringify(join(import.meta.dirname, 'local-settings.ts'))}
    const settings = new LocalProjectSettingsProvider(${JSON.stringify(project)}, 'main', () => '')
    console.log(JSON.stringify(await settings.update({ shellSetup: 'x'.repeat(10_000) })))`
  const { stdout } = await promisify(execFile)('bash', ['-c', line, process.execPath, script])
  expect(JSON.parse(stdout)).toMatchObject({ success: false, error: { type: 'error' } })
  expect(saved()).toEqual({ scripts: { setup: 'npm ci' } })
})

test('saving over a malformed file keeps a copy of its text each time', async () => {
  const slips = ['{ "scripts": { "setup": "npm ci" }, }', '{ "tmux": 1 }']
  for (const slip of slips) {
    writeFileSync(file(), slip)
    expect(await settings.update({ tmux: true })).toMatchObject({ success: true })
  }
  expect(saved()).toMatchObject({ tmux: true })
  const kept = readdirSync(project).filter(name => name.startsWith('.tolvan.invalid'))
  expect(kept.map(name => readFileSync(join(project, name), 'utf8')).toSorted()).toEqual(slips.toSorted())
  await settings.update({})
  expect(readdirSync(project)).toHaveLength(3)
})

test('a worktree directory is created when it is saved, and written as its real path', async () => {
  vi.stubEnv('HOME', join(root, 'home'))
  expect(homedir()).toBe(join(root, 'home'))
  await settings.update({ worktreeDirectory: ' ~/wt ' })
  expect(saved().worktreeDirectory).toBe(join(root, 'home', 'wt'))
  await settings.update({ worktreeDirectory: '../beside' })
  expect(saved().worktreeDirectory).toBe(join(root, 'beside'))
  expect(readdirSync(root)).toContain('beside')

  const before = saved()
  writeFileSync(join(root, 'taken'), '')
  for (const [change, type] of [
    [{ worktreeDirectory: '../taken/x' }, 'invalid-worktree-directory'],
    [{ worktreeDirectory: '/proc/missing/x' }, 'invalid-worktree-directory'],
    [{ tmux: 'yes' }, 'invalid-settings'],
  ] as const) {
    expect(await settings.update(change)).toMatchObject({ success: false, error: { type } })
  }
  expect(saved()).toEqual(before)
  vi.unstubAllEnvs()
})

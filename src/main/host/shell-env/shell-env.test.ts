import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { buildExternalToolEnv } from './external-tool-env.ts'
import {
  addLocale,
  addNewUserFolders,
  captureEnv,
  isUserEnvKnown,
  mergePath,
  parseEnvOutput,
  resolveUserEnv,
} from './user-env.ts'
import {
  addNewPathFolders,
  ensureWindowsNpmGlobalBinInPath,
  restoreProgramSearch,
  searchOnlyPath,
} from './windows-env.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'tolvan-home-'))
  vi.stubEnv('HOME', home)
  vi.stubEnv('SHELL', '/bin/bash')
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})
const writeProfile = (text: string) => writeFileSync(join(home, '.bash_profile'), text)

test.each([
  ['lines', 'A=1=2\n B =  x \nA-B=3\n4C=4\n\nD=\nA=5', { A: '5', B: '  x ', D: '' }],
  ['values of several lines', 'A=1\nB=2\0F%%=() {\n B=3\n}\0C=', { A: '1\nB=2', C: '' }],
])('the output of env is read: %s', (_, text, env) =>
  expect(parseEnvOutput(`Disk=80% full\ntolvan-env-begins\n${text}`)).toEqual(env),
)

test('programs in the current folder are ignored on Windows, but not in the person’s own terminals', () => {
  const before = { Path: 'C:\\tools' }
  const env: NodeJS.ProcessEnv = { ...before }
  searchOnlyPath(env)
  expect(env).toEqual({ ...before, NoDefaultCurrentDirectoryInExePath: '1' })
  restoreProgramSearch(env)
  expect(env).toEqual(before)
})

test('the paths of the shell come first', () => {
  expect(mergePath('/opt/bin::/usr/bin', '/usr/bin:/app/bin')).toBe('/opt/bin:/usr/bin:/app/bin')
})

test('this process gets the variables of the login shell, except for those of its own start', async () => {
  vi.stubEnv('PATH', '/usr/bin:/bin:/own')
  vi.stubEnv('NODE_ENV', 'test')
  vi.stubEnv('KEPT', 'yes')
  vi.stubEnv('LINES', undefined)
  vi.stubEnv('TMUX', undefined)
  // The program in the background holds the shell's output open.
  writeProfile(
    `[ "$TMUX" ] || exec tmux; echo Disk=80% full; export PATH=/tools:/bin NODE_ENV=production NOTE=$'a\\nPATH=b'; sleep 60 & echo $! >~/pid`,
  )
  await resolveUserEnv(50_000)
  process.kill(Number(readFileSync(join(home, 'pid'), 'utf8')))
  expect(process.env).toMatchObject({
    PATH: `/tools:/bin:/usr/bin:/own:${home}/.local/bin`,
    NODE_ENV: 'test',
    KEPT: 'yes',
    NOTE: 'a\nPATH=b',
    ZSH_TMUX_AUTOSTARTED: 'true',
  })
  expect(process.env.TMUX).toBeUndefined()
})

test('folders that installers have made since are found', async () => {
  vi.stubEnv('PATH', '/usr/bin:/bin')
  vi.stubEnv('TMUX', undefined)
  // Many people leave this out in tmux, which has the folders already.
  writeProfile('[ "$TMUX" ] || PATH="$HOME/old:$PATH"; [ ! -d ~/new ] || PATH="$HOME/new:$PATH"')
  expect(await addNewUserFolders()).toBe(true)
  expect(await addNewUserFolders()).toBe(false)
  mkdirSync(join(home, 'new'))
  expect(await addNewUserFolders()).toBe(true)
  expect(process.env.PATH).toMatch(new RegExp(`^${home}/new:${home}/old:[^]*/usr/bin:/bin$`))
})

test('a login shell that fails changes nothing but that the person’s own programs are found', async () => {
  expectLogged(/\[userEnv\] Could not resolve the login-shell env; keeping the environment of/)
  writeProfile('export PATH=/tools; exit 1')
  const before = { ...process.env }
  await resolveUserEnv()
  await resolveUserEnv()
  expect(process.env).toEqual({ ...before, PATH: `${before.PATH}:${home}/.local/bin` })
  expect(isUserEnvKnown()).toBe(false)
})

test('a profile that hangs is ended', async () => {
  const file = join(home, 'pid')
  const pid = () => existsSync(file) && Number(readFileSync(file, 'utf8'))
  writeProfile('echo $$ >~/pid; while :; do sleep 0.1; done')
  // On a busy machine the shell may not have come to the profile by then.
  for (let limit = 500; !pid(); limit *= 2) {
    await expect(captureEnv('/bin/bash', { ...process.env }, limit)).rejects.toThrow(`longer than ${limit} ms`)
  }
  expect(() => process.kill(Number(pid()), 0)).toThrow('ESRCH')
})

test('other programs see nothing of the AppImage', () => {
  const env = {
    APPDIR: '/apps/mine',
    APPIMAGE: '/apps/mine.AppImage',
    PATH: '/tmp/.mount_abc/usr/bin:/apps/mine/bin:/usr/bin',
    LD_LIBRARY_PATH: '/tmp/.mount_abc/usr/lib',
    XDG_DATA_DIRS: ':',
    PYTHONPATH: '/usr/lib/py:/tmp/.mount_abc/py',
    PYTHONHOME: '/usr',
  }
  expect(buildExternalToolEnv(env)).toEqual({ PATH: '/usr/bin', XDG_DATA_DIRS: ':', PYTHONHOME: '/usr' })
  expect(env.APPDIR).toBe('/apps/mine')
})

test('on Windows, names and folders count in any letter case', () => {
  const env = { Path: 'C:\\Windows', AppData: 'C:\\Users\\me' }
  expect(ensureWindowsNpmGlobalBinInPath(env)).toBe('C:\\Users\\me\\npm')
  expect(env.Path).toBe('C:\\Users\\me\\npm;C:\\Windows')
  env.AppData = 'c:\\users\\ME'
  expect(ensureWindowsNpmGlobalBinInPath(env)).toBeUndefined()
  expect(ensureWindowsNpmGlobalBinInPath({})).toBeUndefined()
})

test('on Windows, folders that installers have added to the path are found', async () => {
  const env = { Path: 'C:\\Windows;C:\\own' }
  await addNewPathFolders(env, async () => 'C:\\Users\\Jörg\\goose;\r\nc:\\windows;C:\\GitHub CLI\\\r\n')
  expect(env.Path).toBe('C:\\Windows;C:\\own;C:\\Users\\Jörg\\goose;C:\\GitHub CLI\\')
})

test.each([
  ['darwin', {}, 'en_US.UTF-8'],
  ['darwin', { LANG: 'de_DE.UTF-8' }, 'de_DE.UTF-8'],
  ['darwin', { LC_CTYPE: 'UTF-8' }, undefined],
  ['linux', {}, undefined],
] as const)('a program that %s has started with %o has a locale', (system, before, lang) => {
  const env: NodeJS.ProcessEnv = { ...before }
  addLocale(env, system)
  expect(env.LANG).toBe(lang)
})

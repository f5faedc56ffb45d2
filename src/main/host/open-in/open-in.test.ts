import { execFileSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { getAppById, OPEN_IN_APPS } from '#shared/open-in-apps.ts'

import { waitFor } from '../../../../tests/support/wait-for.ts'
import { parseMacFonts } from './fonts.ts'
import { checkInstalledApps } from './installed-apps.ts'
import { fillCommand, openLocally, revealLocally } from './open-local.ts'
import {
  buildRemoteSshAuthority,
  buildRemoteTerminalExecArgs,
  buildRemoteTerminalShellCommand,
  openOnHost,
} from './open-remote.ts'

let home: string
const path = process.env.PATH
const noUrl = () => Promise.reject(new Error('no such scheme'))
const app = (id: string) => getAppById(id)!

beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'tolvan-open-in-')))
  mkdirSync(join(home, 'bin'))
  // Only the programs of this test, and the shell's own.
  process.env.PATH = join(home, 'bin')
  // With fake timers a program counts as opened only when the test says so, however slowly it starts.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
})
afterEach(() => {
  vi.useRealTimers()
  process.env.PATH = path
  rmSync(home, { recursive: true })
})

/** A program that notes its folder and arguments, a line each, and then does what `rest` says. */
function install(name: string, rest = ''): () => string[] {
  const file = join(home, 'bin', name)
  const notes = join(home, `${name}.txt`)
  writeFileSync(file, `#!/bin/sh\nprintf '%s\\n' "$PWD" "$@" >> '${notes}'\n${rest}\n`)
  chmodSync(file, 0o755)
  return () => (existsSync(notes) ? readFileSync(notes, 'utf8').trimEnd().split('\n') : [])
}

test('a folder reaches the program as one word, whatever its name holds', async () => {
  const folder = join(home, `$(touch x) 'a" $& b`)
  mkdirSync(folder)
  const seen = install('code')
  await openLocally(app('vscode'), folder, noUrl, 'linux')
  expect(seen()).toEqual([folder, folder])
  expect(existsSync(join(folder, 'x'))).toBe(false)
  expect(fillCommand('code {{path}}', 'C:\\a&calc', 'win32')).toBe('code "%TOLVAN_OPEN_PATH%"')
})

test('on Windows, folders and files are opened with backslashes, and by commands that report no false failure', async () => {
  const seen = install('cmd.exe', `printf '%s\\n' "$TOLVAN_OPEN_PATH" >> '${join(home, 'cmd.exe.txt')}'`)
  const windowsPath = home.replaceAll('/', '\\')
  await openLocally(app('finder'), home, noUrl, 'win32')
  await openLocally(app('vscode'), home, noUrl, 'win32')
  await revealLocally(home, 'win32')
  const lines = seen()
  expect(lines.filter(line => line === windowsPath)).toHaveLength(3)
  expect(lines.filter(line => line.startsWith('"'))).toEqual([
    '"start "" explorer "%TOLVAN_OPEN_PATH%""',
    // With `start`, the editor's script would leave a console window.
    '"code "%TOLVAN_OPEN_PATH%""',
    '"start "" explorer /select,"%TOLVAN_OPEN_PATH%""',
  ])
})

test('programs are tried in order, and one that stays open counts as opened and is left alone', async () => {
  install('x-terminal-emulator', 'exit 3')
  const [closing, closed] = [join(home, 'closing'), join(home, 'closed')]
  const seen = install('gnome-terminal', `until [ -e '${closing}' ]; do /bin/sleep 0.05; done; : > '${closed}'`)
  const last = install('konsole')
  const opening = openLocally(app('terminal'), home, noUrl, 'linux')
  await waitFor('the second program', () => seen().length > 0)
  vi.advanceTimersByTime(3000)
  await opening
  expect(seen()).toEqual([home, `--working-directory=${home}`])
  expect(last()).toEqual([])
  writeFileSync(closing, '')
  await waitFor('the program to end by itself', () => existsSync(closed))
})

test.each([
  // The link leads to xterm, which refuses options with two dashes.
  ['xterm is the terminal', 'x-terminal-emulator', 'case "$1" in --*) exit 1 ;; esac'],
  ['the desktop is new', 'ptyxis', ''],
  ['only the standard names the terminal', 'xdg-terminal-exec', ''],
])('a terminal opens in the folder where %s', async (_, name, rest) => {
  const seen = install(name, rest)
  await openLocally(app('terminal'), home, noUrl, 'linux')
  expect(seen()).toContain(home)
})

test('a program that cannot open a folder is named in the error', async () => {
  await expect(openLocally(app('pycharm'), home, noUrl, 'linux')).rejects.toThrow('PyCharm is not installed')
  install('zed')
  const gone = join(home, 'gone')
  await expect(openLocally(app('zed'), gone, noUrl, 'linux')).rejects.toThrow(`There is no folder ${gone}`)
  await expect(openLocally(app('warp'), home, noUrl, 'darwin')).rejects.toThrow(
    'Warp is not installed or its URI scheme is not registered on this platform.',
  )
  const host = { host: 'h', username: 'u', port: 22 }
  for (const id of ['terminal', 'zed'] as const) {
    await expect(openOnHost(app(id), '/srv', host, noUrl, 'linux')).rejects.toThrow(
      `Remote SSH not yet implemented for ${app(id).label}`,
    )
  }
})

test.runIf(process.platform === 'linux')('installed programs are found by their commands', async () => {
  install('zed')
  const installed = await checkInstalledApps()
  expect(Object.keys(installed)).toEqual(OPEN_IN_APPS.map(({ id }) => id))
  expect(OPEN_IN_APPS.filter(({ id }) => installed[id]).map(({ id }) => id)).toEqual(['finder', 'terminal', 'zed'])
})

test('folders of SSH hosts open by address or by an ssh command of their own', async () => {
  const host = { host: 'box', username: 'me', port: 2222 }
  const openUrl = vi.fn(() => Promise.resolve())
  await openOnHost(app('vscode'), 'srv/app #1', host, openUrl)
  expect(openUrl).toHaveBeenCalledWith('vscode://vscode-remote/ssh-remote+me%40box%3A2222/srv/app%20%231')
  await openOnHost(app('cursor'), '/srv', { ...host, port: 22 }, openUrl)
  expect(openUrl).toHaveBeenLastCalledWith('cursor://vscode-remote/ssh-remote+me%40box/srv')

  const seen = install('kitty')
  await openOnHost(app('kitty'), "/srv/it's", host, openUrl, 'linux')
  expect(seen().slice(1)).toEqual(buildRemoteTerminalExecArgs(host, "/srv/it's"))
  expect(buildRemoteSshAuthority(' other@box ', 'me')).toBe('other@box')
  expect(buildRemoteSshAuthority('box', ' ')).toBe('box')
})

test('a terminal on a host has a shell and a terminal type that the host knows', () => {
  const env = { PATH: path, SHELL: '/not/there', TERM: 'unheard-of' }
  const line = buildRemoteTerminalShellCommand(home)
  expect(execFileSync('/bin/sh', ['-c', line], { env, input: 'echo "$0 $PWD $TERM"', encoding: 'utf8' })).toBe(
    `/bin/bash ${home} xterm-256color\n`,
  )
})

test('the fonts of a Mac are read from its report', () => {
  const report = { SPFontsDataType: [{ typefaces: [{ family: 'Menlo' }, {}] }, {}] }
  expect(parseMacFonts(JSON.stringify(report))).toEqual(['Menlo', ''])
})

import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { programEntry, registerProgram, restartCommand } from './program-entry.ts'

const opener = '/usr/bin/xdg-open'

test.runIf(existsSync(opener))('links and the menu start the current version, wherever it is installed', async () => {
  const home = mkdtempSync(join(tmpdir(), 'tolvan-entry-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(home, { recursive: true })
  })
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_DATA_HOME', '')
  vi.stubEnv('XDG_CONFIG_HOME', '')
  const folder = join(home, 'tolvan')
  writeFileSync(join(home, 'icon.png'), 'a picture')
  for (const version of ['1', '2']) {
    mkdirSync(join(folder, 'versions', version), { recursive: true })
    const text = `#!/bin/sh\nprintf '%s\\n' ${version} "$@" >"${home}/seen"\n`
    writeFileSync(join(folder, 'versions', version, 'start'), text, { mode: 0o755 })
  }
  await registerProgram(folder, home)
  const entry = join(home, '.local/share/applications/tolvan-installed.desktop')
  expect(readFileSync(entry, 'utf8')).toContain(`Icon=${folder}/icon.png`)

  // `xdg-open` needs a display, and would use the desktop's own program if it knew the desktop.
  const env = { ...process.env, DISPLAY: ':0', XDG_CURRENT_DESKTOP: '', DESKTOP_SESSION: '' }
  for (const version of ['1', '2']) {
    writeFileSync(join(folder, 'current'), `${version}\n`)
    execFileSync(opener, ['tolvan://open?task=a%20b&x=$(id)'], { env })
    expect(readFileSync(join(home, 'seen'), 'utf8')).toBe(`${version}\ntolvan://open?task=a%20b&x=$(id)\n`)
  }

  // Without a change, the person's choice of another program for the links stays.
  const choices = join(home, '.config/mimeapps.list')
  const { mtimeMs } = statSync(choices)
  rmSync(choices)
  await registerProgram(folder, home)
  expect(existsSync(choices)).toBe(false)
  await registerProgram(folder, home, { anew: true })
  expect(statSync(choices).mtimeMs).toBeGreaterThan(mtimeMs)
})

test('on macOS an application bundle hands the links to the starter', () => {
  const { files, commands } = programEntry('darwin', '/Users/an/a "b"/tolvan-program', '/Users/an')
  const script = '/Users/an/a "b"/tolvan-program/tolvan.applescript'
  expect(files[script]).toBe(`on run
  do shell script quoted form of "/Users/an/a \\"b\\"/tolvan-program/tolvan" & " >/dev/null 2>&1 &"
end run
on open location address
  do shell script quoted form of "/Users/an/a \\"b\\"/tolvan-program/tolvan" & " " & quoted form of address & " >/dev/null 2>&1 &"
end open location
`)
  expect(commands).toContainEqual(['osacompile', '-o', '/Users/an/Applications/Tolvan.app', script])
  const schemes = '[{"CFBundleURLName":"Tolvan","CFBundleURLSchemes":["tolvan"]}]'
  expect(commands).toContainEqual(expect.arrayContaining(['CFBundleURLTypes', schemes]))
})

test('on Windows the registry and a shortcut in the start menu name the starter', () => {
  const env = { APPDATA: String.raw`C:\Users\An O'Hara\AppData\Roaming` }
  const folder = String.raw`C:\Users\An O'Hara\AppData\Local\Programs\tolvan`
  const { files, commands } = programEntry('win32', folder, '', env)
  expect(Object.keys(files)).toEqual([String.raw`${folder}\tolvan.ps1`])
  const options = '-NoProfile -ExecutionPolicy Bypass -WindowStyle Hidden -File'
  const quoted = options.replaceAll(/\S+/g, '"$&"')
  const key = String.raw`HKCU\Software\Classes\tolvan\shell\open\command`
  const line = String.raw`"conhost.exe" "powershell.exe" ${quoted} "${folder}\tolvan.ps1" "%1"`
  expect(commands).toContainEqual(['reg', 'add', key, '/ve', '/d', line, '/f'])
  const shortcut = commands.at(-1)?.at(-1)
  expect(shortcut).toContain(
    String.raw`CreateShortcut('C:\Users\An O''Hara\AppData\Roaming\Microsoft\Windows\Start Menu\Programs\Tolvan.lnk')`,
  )
  expect(shortcut).toContain(
    String.raw`$link.IconLocation = 'C:\Users\An O''Hara\AppData\Local\Programs\tolvan\icon.ico'`,
  )
  expect(shortcut).toContain(`$link.Arguments = 'powershell.exe ${options} "${folder.replace("'", "''")}\\tolvan.ps1"'`)
})

test('a restart gives the new program a console of its own on Windows', () => {
  expect(restartCommand('linux', '/home/an/tolvan', ['--x'])).toEqual(['/home/an/tolvan/tolvan', '--x'])
  const folder = String.raw`C:\Users\An O'Hara\tolvan`
  expect(restartCommand('win32', folder, ['--user-data=C:\\my data'])).toEqual([
    'powershell.exe',
    '-NoProfile',
    '-Command',
    String.raw`Start-Process 'conhost.exe' -WindowStyle Hidden -ArgumentList 'powershell.exe -NoProfile -ExecutionPolicy Bypass -WindowStyle Hidden -File "C:\Users\An O''Hara\tolvan\tolvan.ps1" "--user-data=C:\my data"'`,
  ])
})

import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { registerProgram } from './program-entry.ts'
import { registerUrlScheme } from './url-scheme.ts'

const opener = '/usr/bin/xdg-open'

let folder: string
const entryOf = (name: string) => join(folder, 'data/applications', name)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-scheme-'))
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  writeFileSync(join(folder, 'program'), `#!/bin/sh\nprintf '%s\\n' "$@" >"${folder}/seen"\n`, { mode: 0o755 })
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const register = () => registerUrlScheme([join(folder, 'program'), 'a'])

function expectLinksToOpen(): void {
  rmSync(join(folder, 'seen'), { force: true })
  // `xdg-open` needs a display, and would use the desktop's own program if it knew the desktop.
  const env = { ...process.env, DISPLAY: ':0', XDG_CURRENT_DESKTOP: '', DESKTOP_SESSION: '' }
  execFileSync(opener, ['tolvan://open?task=a%20b&x=$(id)'], { env })
  expect(readFileSync(join(folder, 'seen'), 'utf8')).toBe('a\ntolvan://open?task=a%20b&x=$(id)\n')
}

test.runIf(existsSync(opener))('the system opens our links with the registered program', async () => {
  vi.stubEnv('PATH', '')
  await expect(register()).rejects.toThrow('xdg-mime')
  vi.stubEnv('PATH', '/usr/bin:/bin')
  for (let start = 0; start < 2; start++) expect(await register()).toBe('registered')
  expectLinksToOpen()
})

test.runIf(existsSync(opener)).each([
  { what: 'with its entry in the menu', keepsEntry: false },
  { what: 'without it', keepsEntry: true },
])('a checkout gets the links back after the installed program was removed $what', async ({ keepsEntry }) => {
  await register()
  const entry = readFileSync(entryOf('tolvan.desktop'))
  writeFileSync(join(folder, 'icon.png'), 'a picture')
  await registerProgram(join(folder, 'installed'), folder)
  // Earlier versions have left the entry of the checkout.
  if (keepsEntry) writeFileSync(entryOf('tolvan.desktop'), entry)
  else rmSync(entryOf('tolvan-installed.desktop'))
  rmSync(join(folder, 'installed'), { recursive: true })
  await register()
  expectLinksToOpen()
  // `xdg-open` also finds it if this list names a removed program, but not every desktop does.
  expect(readFileSync(join(folder, 'mimeapps.list'), 'utf8')).toContain('x-scheme-handler/tolvan=tolvan.desktop')
  expect(existsSync(entryOf('tolvan-installed.desktop'))).toBe(false)
})

import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { registerUrlScheme } from './url-scheme.ts'

const opener = '/usr/bin/xdg-open'

test.runIf(existsSync(opener))('the system opens our links with the registered program', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-scheme-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  vi.stubEnv('XDG_DATA_HOME', join(folder, 'data'))
  vi.stubEnv('XDG_CONFIG_HOME', folder)
  vi.stubEnv('PATH', '')
  await expect(registerUrlScheme(['/bin/false'])).rejects.toThrow('xdg-mime')
  vi.stubEnv('PATH', '/usr/bin:/bin')

  const program = join(folder, 'program')
  writeFileSync(program, `#!/bin/sh\nprintf '%s\\n' "$@" >"${folder}/seen"\n`, { mode: 0o755 })
  for (let start = 0; start < 2; start++) expect(await registerUrlScheme([program, 'a'])).toBe('registered')
  // `xdg-open` needs a display, and would use the desktop's own program if it knew the desktop.
  const env = { ...process.env, DISPLAY: ':0', XDG_CURRENT_DESKTOP: '', DESKTOP_SESSION: '' }
  execFileSync(opener, ['tolvan://open?task=a%20b&x=$(id)'], { env })
  expect(readFileSync(join(folder, 'seen'), 'utf8')).toBe('a\ntolvan://open?task=a%20b&x=$(id)\n')
})

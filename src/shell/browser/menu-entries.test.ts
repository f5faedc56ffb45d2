import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { removeMenuEntries } from './menu-entries.ts'

const WINDOWS_MENU = 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs'

test.each([
  ['linux', '.local/share/applications/chrome-%s-Default.desktop', '', undefined],
  ['darwin', 'Applications/Chrome Apps.localized/Tolvan%s.app', 'Contents/Info.plist', undefined],
  ['win32', `${WINDOWS_MENU}/Chrome Apps/Tolvan%s.lnk`, '', 'utf16le'],
  ['win32', `${WINDOWS_MENU}/Tolvan%s.lnk`, '', 'utf16le'],
] as const)('on %s, the browser’s own entry in the menu goes, and others stay', (system, place, settings, encoding) => {
  const home = mkdtempSync(join(tmpdir(), 'tolvan-menu-'))
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(home, { recursive: true })
  })
  const add = (name: string, profile: string) => {
    const entry = join(home, place.replace('%s', name))
    const file = join(entry, settings)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, `browser --user-data-dir="${profile}"`, encoding)
    return entry
  }
  removeMenuEntries('/data/browser', system, home, {})
  const [ours, other] = [add('', '/data/browser'), add(' 2', '/other/browser')]
  vi.advanceTimersByTime(1000)
  expect([ours, other].map(existsSync)).toEqual([false, true])
})

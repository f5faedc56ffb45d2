/*
 * Checks that the browser's entries for one profile are deleted while another profile's stay. A
 * temporary home folder and a hand-made `Desktop` stand in for the real ones, so the Linux,
 * Windows and macOS branches run on one machine. Deletion waits on timers, so fake time has to be
 * installed before the removal is scheduled.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { removeLeftEntry, removeNewEntries } from './menu-entries.ts'

const WINDOWS_MENU = 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs'

function prepare(system: NodeJS.Platform, place: string, settings = '') {
  const home = mkdtempSync(join(tmpdir(), 'tolvan-menu-'))
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    rmSync(home, { recursive: true })
  })
  const add = (name: string, text: string) => {
    // With empty `settings`, `file` equals `entry`; on macOS the entry is a folder and the file
    // lies inside it.
    const entry = join(home, place.replace('%s', name))
    const file = join(entry, settings)
    mkdirSync(dirname(file), { recursive: true })
    // In the files of Windows, texts begin at any place.
    writeFileSync(file, Buffer.concat([Buffer.from('L'), Buffer.from(text, system === 'win32' ? 'utf16le' : 'utf8')]))
    return entry
  }
  // The line ending must be trimmed, and the name differs from the fallback `Desktop`, so ignoring
  // this output would miss the entry.
  const printDesktop = () => Promise.resolve({ stdout: `${join(home, 'Área')}\r\n` })
  // An empty `env` makes the menu folders fall back to paths under `home`.
  return { add, desktop: { system, home, env: {}, printDesktop } }
}

test.each([
  ['linux', '.local/share/applications/chrome-%s-Default.desktop'],
  ['linux', 'Área/msedge-%s-Default.desktop'],
  ['win32', `${WINDOWS_MENU}/Chrome Apps/Tolvan%s.lnk`],
  ['win32', `${WINDOWS_MENU}/Tolvan%s.lnk`],
  ['win32', 'Área/Tolvan%s.lnk'],
] as const)('on %s, the browser’s own entry in %s goes, and others stay', async (system, place) => {
  const { add, desktop } = prepare(system, place)
  removeNewEntries('/data/browser', true, desktop)
  const ours = add('', 'browser --user-data-dir="/data/browser"')
  const other = add(' 2', 'browser --user-data-dir="/other/browser"')
  // Reaches the first of the delays 1000, 5000 and 20,000; the async form also lets the awaited
  // Desktop path settle.
  await vi.advanceTimersByTimeAsync(1000)
  expect([ours, other].map(existsSync)).toEqual([false, true])
})

test('on macOS the entry stays while the window is open, since the window lives in it', async () => {
  const { add, desktop } = prepare('darwin', 'Applications/Chrome Apps.localized/Tolvan%s.app', 'Contents/Info.plist')
  const [ours, other] = [add('', '/data/browser'), add(' 2', '/other/browser')]
  removeNewEntries('/data/browser', true, desktop)
  // Covers even the longest delay.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(existsSync(ours)).toBe(true)
  removeLeftEntry('/data/browser', desktop)
  expect([ours, other].map(existsSync)).toEqual([false, true])
})

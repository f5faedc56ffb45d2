import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { createShell } from './index.ts'

test('T a browser that does not start is reported at once', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'tolvan-no-browser-'))
  const program = process.platform === 'win32' ? process.execPath : '/usr/bin/false'
  vi.stubEnv('TOLVAN_BROWSER', program)
  const shell = createShell()
  onTestFinished(async () => {
    vi.unstubAllEnvs()
    await shell.close()
    rmSync(userData, { recursive: true })
  })
  const opening = shell.openWindow({ userData, rendererRoot: userData, headless: true, drivable: false })
  const question = shell.showMessage({ title: 'Quit?', text: '' })
  await Promise.all([
    expect(opening).rejects.toThrow(`${program} ended at its start`),
    expect(question).rejects.toThrow('The window is closed'),
  ])
  expect(shell.hasWindow).toBe(false)
  expect(await shell.notify({ title: '', body: '' })).toBe('unsupported')
})

test('a browser that never answers is not said to have ended', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'tolvan-silent-browser-'))
  const program = join(userData, 'browser.sh')
  writeFileSync(program, '#!/bin/sh\nexec sleep 1000\n', { mode: 0o755 })
  vi.stubEnv('TOLVAN_BROWSER', program)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] })
  const shell = createShell()
  onTestFinished(async () => {
    vi.useRealTimers()
    vi.unstubAllEnvs()
    await shell.close()
    rmSync(userData, { recursive: true })
  })
  const failed = vi.fn<(error: Error) => void>()
  shell.openWindow({ userData, rendererRoot: userData, headless: true, drivable: false }).catch(failed)
  while (failed.mock.calls.length === 0) {
    await vi.advanceTimersByTimeAsync(1000)
    await new Promise(setImmediate)
  }
  expect(failed.mock.calls[0]![0].message).toBe(`${program} was started, but did not answer. Please try again.`)
})

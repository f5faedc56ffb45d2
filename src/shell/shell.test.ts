import { mkdtempSync, rmSync } from 'node:fs'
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

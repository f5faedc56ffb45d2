import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { closeFolderDialog, isCancelled, pickFolder } from './pick-folder.ts'

test.each([
  ['osascript', { code: 1, stderr: 'execution error: User canceled. (-128)' }, true],
  ['osascript', { code: 1, stderr: 'execution error: File some object wasn’t found. (-43)' }, false],
  ['zenity', { code: 1 }, true],
  ['zenity', { code: 'ENOENT' }, false],
])('%s that ended with %o was cancelled: %s', (program, error, cancelled) => {
  expect(isCancelled(program, error)).toBe(cancelled)
})

test.skipIf(process.platform !== 'linux')(
  'a second dialog replaces the first, and the end of the program closes it',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tolvan-dialogs-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    writeFileSync(join(folder, 'zenity'), '#!/bin/sh\necho $$ >>"$0.started"\nexec sleep 60\n', { mode: 0o755 })
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    const started = () => readFileSync(join(folder, 'zenity.started'), 'utf8').trim().split('\n').map(Number)
    const first = pickFolder('Add', '/')
    await vi.waitFor(() => expect(started()).toHaveLength(1))
    const second = pickFolder('Add', '/')
    expect(await first).toEqual({ path: null })
    await vi.waitFor(() => expect(started()).toHaveLength(2))
    closeFolderDialog()
    expect(await second).toEqual({ path: null })
    for (const pid of started()) await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
  },
)

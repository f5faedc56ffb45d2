import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { spawn } from '@lydell/node-pty'
import { onTestFinished, test, vi } from 'vitest'

import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { waitFor } from '../../../../tests/support/wait-for.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { isShellBusy } from './shell-activity.ts'

test.skipIf(!hasBusyBox)('a small system tells whether a shell runs a program', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-busy-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  vi.stubEnv('PATH', makeSmallSystem(folder))
  onTestFinished(() => void vi.unstubAllEnvs())
  const shell = spawn('/bin/sh', ['-i'], { env: { PATH: process.env.PATH, ENV: '' } })
  onTestFinished(() => shell.kill())
  const becomes = (isBusy: boolean) =>
    waitFor(isBusy ? 'the program' : 'the shell', async () => {
      return (await isShellBusy(new LocalExecutionContext(), shell.pid)) === isBusy || undefined
    })
  await becomes(false)
  shell.write('sleep 1000\r')
  await becomes(true)
  shell.write('\x03')
  await becomes(false)
})

import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'

import { spawn } from '@lydell/node-pty'
import { expect, onTestFinished, test, vi } from 'vitest'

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

test.skipIf(process.platform === 'win32')('on Windows a shell is busy while it has a child', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-busy-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
  const answer = (...lines: string[]) =>
    writeFileSync(join(folder, 'powershell.exe'), `#!/bin/sh\n${lines.join('\n')}\n`, { mode: 0o755 })
  const areBusy = (...pids: number[]) =>
    Promise.all(pids.map(pid => isShellBusy(new LocalExecutionContext(), pid, 'win32')))

  // The second shell has the id of a process that had a child before it ended. The system itself was never started.
  const processes = ['0 0 ', '4 0 638712000000000000', '10 4 638712000000000005', '11 10 638712000000000900']
  processes.push('20 4 638712000000000800', '21 20 638712000000000100')
  answer('echo started >>"${0%/*}/log"', `printf '%s\\r\\n' ${processes.map(line => `'${line}'`).join(' ')}`)
  expect(await areBusy(10, 11, 20, 0, 99)).toEqual([true, false, false, false, false])
  expect(readFileSync(join(folder, 'log'), 'utf8')).toBe('started\n')

  answer('exit 1')
  await expect(areBusy(10)).rejects.toThrow('Command failed')
})

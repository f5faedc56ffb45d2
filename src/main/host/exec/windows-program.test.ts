/*
 * Runs a batch file through an execution context that is told to be on Windows. A shell script
 * stands in for cmd.exe and prints its arguments, one per line.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { LocalExecutionContext } from './local.ts'

test('on Windows a batch file is run by cmd.exe, since Node.js refuses to start it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-batch-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  const shell = join(folder, 'cmd')
  writeFileSync(shell, '#!/bin/sh\nprintf "%s\\n" "$@"\n', { mode: 0o755 })
  vi.stubEnv('ComSpec', shell)
  const { stdout } = await new LocalExecutionContext({ platform: 'win32' }).exec(String.raw`C:\my tools\agent.CMD`, [
    '--version',
    'a&b',
  ])
  // The line arrives as one argument. Two rounds of escaping turn `a&b` into `a^&b` and then
  // `a^^^&b`, one round for each parser.
  expect(stdout).toBe(`${String.raw`/d /s /c ""C:\my tools\agent.CMD" --version a^^^&b"`}\n`)
})

import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { LocalExecutionContext } from '../../host/exec/index.ts'
import { adviseOnMissingProgram } from './missing-programs.ts'

const CURL = '"curl" is missing. Install it with "sudo apt-get install curl" and try again.'

test.each([
  ['bash: line 1: curl: command not found\r\n', ['apt-get', 'sudo'], CURL],
  ['sh: 1: curl: not found', ['apt-get', 'sudo'], CURL],
  ['zsh:1: command not found: curl', ['apt-get', 'sudo'], CURL],
  ['fish: Unknown command: curl\nfish:', ['apt-get', 'sudo'], CURL],
  ['sh: curl: not found', ['apk'], '"curl" is missing. Install it with "apk add curl" and try again.'],
  ['sh: curl: not found', [], '"curl" is missing. Install it and try again.'],
  ["'npm' is not recognized as an internal or external command,", [], expect.stringContaining('https://nodejs.org')],
  ['curl: (22) The requested URL returned error: 404 not found', [], undefined],
  ['sh: 1: curl: not found', ['curl'], undefined],
])('after %j, a system with %j gets the advice %j', async (output, programs, advice) => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-missing-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  symlinkSync('/bin/sh', join(folder, 'sh'))
  for (const name of programs) writeFileSync(join(folder, name), '', { mode: 0o755 })
  vi.stubEnv('PATH', folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await adviseOnMissingProgram(output, new LocalExecutionContext())).toEqual(advice)
})

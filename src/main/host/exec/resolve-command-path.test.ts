import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { LocalExecutionContext } from './local.ts'
import { resolveCommandPaths } from './resolve-command-path.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-which-'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.each([
  ['with "which"', '/usr/bin:/bin'],
  ['without "which"', ''],
])('programs are found on systems %s', async (_, system) => {
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  if (!system) symlinkSync('/bin/sh', join(bin, 'sh'))
  for (const file of ['bin/agent', 'mine']) writeFileSync(join(folder, file), '', { mode: 0o755 })
  vi.stubEnv('PATH', `${bin}:${system}`)
  vi.stubEnv('HOME', folder)
  const programs = ['agent', '~/mine', join(folder, 'mine'), 'missing', '~/missing']
  expect(await resolveCommandPaths(programs, new LocalExecutionContext())).toEqual([
    join(bin, 'agent'),
    join(folder, 'mine'),
    join(folder, 'mine'),
    undefined,
    undefined,
  ])
})

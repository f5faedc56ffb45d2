import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { hasBusyBox, makeSmallSystem } from '../../../../tests/support/small-system.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { LocalFileSystem } from '../../host/fs/index.ts'
import { readUntracked } from './untracked-files.ts'

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-untracked-'))
})
afterEach(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.each([
  ['usual tools', false],
  ['those of small systems', true],
])('the lines of new files are counted and links are found with %s', async (_, isSmall) => {
  if (isSmall && !hasBusyBox) return
  if (isSmall) vi.stubEnv('PATH', makeSmallSystem(join(folder, 'bin')))
  writeFileSync(join(folder, 'two lines'), 'a\nb\n')
  writeFileSync(join(folder, '-name'), 'a\n')
  writeFileSync(join(folder, 'long'), '\n'.repeat(10_000_000))
  symlinkSync('two lines', join(folder, 'link'))
  const ctx = new LocalExecutionContext({ root: folder })
  const paths = ['two lines', '-name', 'long', 'link', 'gone']
  expect(Object.fromEntries(await readUntracked(ctx, new LocalFileSystem(folder), paths))).toEqual({
    'two lines': { additions: 2 },
    '-name': { additions: 1 },
    link: { kind: 'link' },
  })
})

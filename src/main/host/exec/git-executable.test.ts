import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, test } from 'vitest'

import { resolveGitExecutable } from './git-executable.ts'

test('the chosen git is the first that exists', () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-git-'))
  const own = join(folder, 'git')
  writeFileSync(own, '')
  expect(resolveGitExecutable(` ${own} `, ['/usr/bin/git'])).toBe(own)
  expect(resolveGitExecutable('/missing', [folder, own])).toBe(own)
  expect(resolveGitExecutable('', ['/missing'])).toBe('git')
  rmSync(folder, { recursive: true })
})

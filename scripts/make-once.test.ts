import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

import { makeOnce } from './make-once.ts'

test('concurrent callers create the same folder once, also after an interrupted one', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-make-once-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const target = join(folder, 'build')
  mkdirSync(`${target}.new`)
  writeFileSync(join(`${target}.new`, 'half'), '')
  writeFileSync(`${target}.lock`, String(spawnSync(process.execPath, ['--version']).pid))

  let made = 0
  const make = async (workFolder: string) => {
    await Promise.resolve()
    writeFileSync(join(workFolder, 'whole'), String(++made))
  }
  await expect(makeOnce(target, () => Promise.reject(new Error('no space')))).rejects.toThrow('no space')
  await Promise.all([1, 2, 3].map(() => makeOnce(target, make)))
  expect(readdirSync(folder)).toEqual(['build'])
  expect(readdirSync(target)).toEqual(['whole'])
  expect(readFileSync(join(target, 'whole'), 'utf8')).toBe('1')
})

test('a folder that can never be created ends the call', async () => {
  // Only the lock's name is too long.
  const target = join(tmpdir(), 'x'.repeat(252))
  await expect(makeOnce(target, () => Promise.resolve())).rejects.toThrow('ENAMETOOLONG')
})

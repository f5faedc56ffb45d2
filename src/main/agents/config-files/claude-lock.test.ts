import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { beforeEach, expect, test } from 'vitest'

import { whileClaudeWaits } from './claude-lock.ts'

let settings: string
let lock: string
beforeEach(() => {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-claude-lock-'))
  settings = join(folder, '.claude.json')
  lock = `${settings}.lock`
  return () => rmSync(folder, { recursive: true })
})

const add = (name: string) =>
  whileClaudeWaits(settings, async () => {
    const before = readFileSync(settings, 'utf8')
    expect(existsSync(lock)).toBe(true)
    await writeFile(settings, `${before}${name} `)
  })

test('nothing is lost that Claude Code or others write in the same moment', async () => {
  writeFileSync(settings, '')
  mkdirSync(lock)
  const adding = Promise.all([add('one'), add('two')])
  // The agent has read the file before, and now writes all of it.
  await new Promise(setImmediate)
  writeFileSync(settings, 'agent ')
  rmdirSync(lock)
  await adding
  expect(readFileSync(settings, 'utf8').trim().split(' ').toSorted()).toEqual(['agent', 'one', 'two'])
  expect(existsSync(lock)).toBe(false)
})

test('a lock that was left behind does not stop anybody, nor one that cannot be made', async () => {
  writeFileSync(settings, '')
  mkdirSync(lock)
  utimesSync(lock, new Date(0), new Date(0))
  await add('one')
  expect([readFileSync(settings, 'utf8'), existsSync(lock)]).toEqual(['one ', false])
  expect(await whileClaudeWaits(join(settings, 'nowhere/.claude.json'), async () => 'done')).toBe('done')
})

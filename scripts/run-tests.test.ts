import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'

import { expect, onTestFinished, test } from 'vitest'

const root = resolve(import.meta.dirname, '..')
const CONFIG = `export default { test: {
  globalSetup: ${JSON.stringify(join(root, 'tests/support/newcomer.ts'))},
  projects: [{ test: { name: 'main', include: ['*.test.ts'] } }],
} }`
const START = `
import { execFileSync } from 'node:child_process'
import { existsSync, writeFileSync } from 'node:fs'
import { beforeAll, describe, test } from 'vitest'
const fail = () => { throw new Error('fails') }
const failOnce = name => {
  if (existsSync(name)) return
  writeFileSync(name, '')
  fail()
}
`

/** Runs a test file with these lines as `npm test` would, and returns the exit code and what was printed at the end. */
async function run(lines: string): Promise<{ code: number; end: string }> {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-run-tests-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'))
  writeFileSync(join(folder, 'vitest.config.mjs'), CONFIG)
  writeFileSync(join(folder, 'a.test.ts'), START + lines)
  // Programs beside an agent that is installed for everybody.
  for (const name of ['claude', 'tool']) writeFileSync(join(folder, name), '#!/bin/sh\n', { mode: 0o755 })
  const options = { cwd: folder, env: { ...process.env, PATH: `${folder}:${process.env.PATH}` } }
  return new Promise(done =>
    execFile(process.execPath, [join(root, 'scripts/run-tests.ts')], options, (error, stdout) =>
      done({ code: error ? Number(error.code) : 0, end: stdout.slice(-400) }),
    ),
  )
}

test('tests that pass alone are listed as races, whatever their names, and do not fail the run', async () => {
  const { code, end } = await run(`
    describe('a (b)', () => {
      test.each(['.*', '$x'])('%s > [c]', () => failOnce('each'))
      test('same', () => {})
      test('same', () => failOnce('same'))
    })
    test.skip('later', fail)`)
  expect(end).toMatch(
    /before anything else:\n {2}a\.test\.ts > a \(b\) > \.\* > \[c\]\n {2}a\.test\.ts > a \(b\) > same\n/,
  )
  expect(end).toMatch(/\n1 skipped\n4 passed, 0 failed\n$/)
  expect(code).toBe(0)
})

test.each([
  { what: 'a hook that fails once', lines: `beforeAll(() => failOnce('x')); test('a', () => {})`, code: 0, passed: 1 },
  { what: 'a hook that always fails', lines: `beforeAll(fail); test('a', () => {})`, code: 1, failed: 1 },
  { what: 'a test that fails again', lines: `test('a', fail); test('b', () => {})`, code: 1, passed: 1, failed: 1 },
  {
    what: 'a test that builds on the one before it, which failed once',
    lines: `let isReady = false
      test('a', () => { failOnce('x'); isReady = true }); test('b', () => { if (!isReady) fail() })`,
    code: 0,
    passed: 2,
  },
  {
    what: 'a test that failed once and needs a program of the machine',
    lines: `test('a', () => { execFileSync('tool'); failOnce('x') })`,
    code: 0,
    passed: 1,
  },
  { what: 'a file that does not load', lines: `test('a', () => {}); failOnce('x')`, code: 1, failed: 1 },
  {
    what: 'an error outside of all tests',
    lines: `test('a', async () => { setTimeout(fail); await new Promise(done => setTimeout(done, 50)) })`,
    code: 1,
    passed: 1,
    failed: 1,
  },
  {
    what: 'too many failures',
    lines: `for (let i = 0; i < 11; i++) test('a', () => failOnce('a' + i))`,
    code: 1,
    failed: 11,
  },
])('$what', async ({ lines, code, passed = 0, failed = 0 }) => {
  const result = await run(lines)
  expect(result).toEqual({ code, end: expect.stringMatching(new RegExp(`\\n${passed} passed, ${failed} failed\\n$`)) })
})

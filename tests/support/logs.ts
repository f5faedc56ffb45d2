import { format } from 'node:util'

import { afterAll, beforeEach, expect } from 'vitest'

import { PATIENCE_MS } from './wait-for.ts'

// Makes each test fail that logs a warning or an error which it does not expect. The log is often the only place where a
// fault shows, since the program goes on.

/** What the current test has to log. */
let expected: RegExp[] = []
/** What of that is not logged yet. */
let missing = new Set<RegExp>()
let whenComplete = () => {}
/** Tests have no keyring, and the first secret of each file is stored with this warning. */
let allowed = [/^Secrets are protected by the key in /]
let unexpected: string[] = []

/**
 * The current test has to log a warning or an error that matches each pattern, once or more often. It waits for that
 * before it ends. Call this before it can happen.
 */
export function expectLogged(...patterns: RegExp[]): void {
  expected.push(...patterns)
  for (const pattern of patterns) missing.add(pattern)
}

/**
 * For messages that depend on chance: the current test may log them or not. Outside of a test, this holds for all tests
 * of the file.
 */
export function allowLogged(...patterns: RegExp[]): void {
  allowed.push(...patterns)
}

function take(...args: unknown[]): void {
  const text = format(...args)
  const matching = expected.filter(pattern => pattern.test(text))
  if (matching.length === 0 && !allowed.some(pattern => pattern.test(text))) unexpected.push(text)
  for (const pattern of matching) missing.delete(pattern)
  if (missing.size === 0) whenComplete()
}
console.warn = take
console.error = take

// Reports what listeners of events throw. Neither Node.js nor the page of the window tests has this function.
globalThis.reportError ??= error => console.error('Uncaught', error)

// Tests may replace these by fake timers.
const { setTimeout: startTimer, clearTimeout: stopTimer } = globalThis

async function waitForExpected(): Promise<void> {
  if (missing.size === 0) return
  let timer: ReturnType<typeof setTimeout> | undefined
  await new Promise<void>(resolve => {
    whenComplete = resolve
    timer = startTimer(resolve, PATIENCE_MS)
  })
  stopTimer(timer)
}

// This check runs after all others, because a failing `afterEach` would skip the cleanup functions of a test.
beforeEach(({ task }) => {
  const allowedInFile = allowed
  allowed = [...allowed]
  return async () => {
    const passed = task.result?.state !== 'fail'
    if (passed) await waitForExpected()
    const silent = [...missing]
    const surprises = unexpected
    expected = []
    missing = new Set()
    allowed = allowedInFile
    unexpected = []
    expect(surprises, 'Warnings and errors in the log that the test does not expect').toEqual([])
    if (passed) expect(silent, 'Expected in the log, but missing').toEqual([])
  }
})

afterAll(() => {
  expect(unexpected, 'Warnings and errors in the log after the last test').toEqual([])
})

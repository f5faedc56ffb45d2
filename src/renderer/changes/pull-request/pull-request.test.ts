import { expect, test } from 'vitest'

import type { PullRequestCheck } from '#shared/pull-requests.ts'

import { formatCheckDuration, sortChecks } from './check-runs.ts'
import { computeMergeUiState } from './merge-state.ts'

test('failed and running checks come first, however GitHub spells their status', () => {
  const check = (name: string, status: string, conclusion: string | null = null) =>
    ({ name, status, conclusion }) as PullRequestCheck
  const checks = [
    check('stale', 'COMPLETED', 'STALE'),
    check('new word', 'COMPLETED', 'PUZZLED'),
    check('passed', 'completed', 'success'),
    check('runs again', 'in_progress', 'failure'),
    check('too slow', 'COMPLETED', 'TIMED_OUT'),
    check('not begun', 'REQUESTED'),
    check('broken file', 'COMPLETED', 'STARTUP_FAILURE'),
  ]
  expect(sortChecks(checks).map(({ name }) => name)).toEqual([
    'too slow',
    'broken file',
    'runs again',
    'not begun',
    'passed',
    'new word',
    'stale',
  ])
})

test.each([
  [59.9, '<1m'],
  [127, '2m 7s'],
  [3599, '59m 59s'],
  [3900, '1h 5m'],
  [-1, undefined],
])('%d seconds are shown as %s', (seconds, text) => {
  const start = Date.parse('2026-01-01T10:00:00Z')
  expect(formatCheckDuration(new Date(start).toISOString(), new Date(start + seconds * 1000).toISOString())).toBe(text)
})

test('a pull request can only be merged if GitHub allows it', () => {
  const states = ['CLEAN', 'UNSTABLE', 'HAS_HOOKS', 'DIRTY', 'BEHIND', 'BLOCKED', 'UNKNOWN', null]
  const canMerge = (isDraft: boolean) =>
    states.filter(mergeStateStatus => computeMergeUiState({ status: 'open', isDraft, mergeStateStatus }).canMerge)
  expect(canMerge(false)).toEqual(['CLEAN', 'UNSTABLE', 'HAS_HOOKS'])
  expect(canMerge(true)).toEqual([])
})

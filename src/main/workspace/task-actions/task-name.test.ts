/*
 * Checks `generateTaskName` with exact names for usable titles and only a three-word pattern for
 * random ones.
 */
import { expect, test } from 'vitest'

import { generateTaskName } from './task-name.ts'

test.each([
  ['Fix the login page', '', 'fix-login-page'],
  ["Don't crash when the Größe is 0!", 'long story', 'dont-crash-grosse-0'],
  ['Crash', 'The app crashes on start', 'crash-app-crashes-start'],
  ['What to do', '', 'what'],
  ['x'.repeat(80), '', 'x'.repeat(64)],
])('a task about “%s” gets a name out of it', (title, description, name) => {
  expect(generateTaskName({ title, description })).toBe(name)
})

// A blank title gives a random name even with a description, because only a one-word title draws
// on it.
test.each([{}, { title: ' ', description: 'text' }, { title: '日本語' }])(
  'a task about %o gets a name by chance',
  about => {
    expect(generateTaskName(about)).toMatch(/^[a-z]+-[a-z]+-[a-z]+$/)
  },
)

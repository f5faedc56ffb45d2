import { expect, test } from 'vitest'

import { findFolderNameFault } from './projects.ts'

test.each([
  ['Acme Inc.', 'linux', true],
  ['Acme Inc.', 'win32', false],
  ['.github', 'win32', true],
  ['..', 'linux', false],
  ['a/b', 'linux', false],
  ['a\\b', 'darwin', false],
])('a new folder can be called %j on %s: %s', (name, system, can) => {
  expect(findFolderNameFault(name, system) === undefined).toBe(can)
})

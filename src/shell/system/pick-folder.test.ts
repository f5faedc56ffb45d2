import { expect, test } from 'vitest'

import { isCancelled } from './pick-folder.ts'

test.each([
  ['osascript', { code: 1, stderr: 'execution error: User canceled. (-128)' }, true],
  ['osascript', { code: 1, stderr: 'execution error: File some object wasn’t found. (-43)' }, false],
  ['zenity', { code: 1 }, true],
  ['zenity', { code: 'ENOENT' }, false],
])('%s that ended with %o was cancelled: %s', (program, error, cancelled) => {
  expect(isCancelled(program, error)).toBe(cancelled)
})

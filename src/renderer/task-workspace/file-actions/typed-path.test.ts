import { expect, test } from 'vitest'

import type { Platform } from '../../core/platform/index.ts'
import { typedPath } from './index.ts'

test('a typed backslash separates folders only on a Windows computer', () => {
  const typed = (system: Platform, sshConnectionId?: string) =>
    typedPath({ workspace: { sshConnectionId } }, 'lib\\run.sh', system)
  expect([typed('win32'), typed('win32', 'host'), typed('linux')]).toEqual(['lib/run.sh', 'lib\\run.sh', 'lib\\run.sh'])
})

/*
 * Checks the warning about unsaved text for several files, for one and for none.
 */
import { expect, test } from 'vitest'

import { connectMainProcess } from '../../core/rpc/testing.ts'
import { describeLosses } from './project-actions.ts'

test('unsaved text that goes with a project is named', async () => {
  // 'a.ts' is listed twice but counts once: three names remain, hence "a.ts and 2 other files".
  let files = ['a.ts', 'b.ts', 'a.ts', 'c.ts']
  connectMainProcess({ 'editorBuffer.listUnsavedFiles': () => files })
  const rest = 'and not saved will be lost.'
  expect(await describeLosses('p')).toBe(`Text that was typed in a.ts and 2 other files ${rest}`)
  files = ['a.ts']
  expect(await describeLosses('p')).toBe(`Text that was typed in a.ts ${rest}`)
  files = []
  expect(await describeLosses('p')).toBeUndefined()
})

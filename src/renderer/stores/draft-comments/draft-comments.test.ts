import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { toastManager } from '../../core/toast/toast.ts'
import { DraftCommentsStore } from './index.ts'

beforeEach(() => void vi.useFakeTimers({ now: 0 }))
afterEach(() => void vi.useRealTimers())

let store: DraftCommentsStore
beforeEach(() => (store = new DraftCommentsStore('task')))

/** Each comment is a millisecond younger than the previous one, unless `atOnce` is set. */
function comment(filePath: string, lineNumber: number, content: string, { atOnce = false } = {}) {
  if (!atOnce) vi.advanceTimersByTime(1)
  return store.addComment({ filePath, lineNumber, content })!
}

test('comments are grouped by file and sorted by line, and only unsent ones are kept', () => {
  const first = comment('docs/setup.md', 12, 'Which port?')
  comment('docs/setup.md', 3, 'a <b> & "c"\nsecond line')
  comment('README.md', 1, 'Too long')
  comment('README.md', 1, 'And too old', { atOnce: true })
  vi.advanceTimersByTime(1)
  expect(store.updateComment(first, 'Which one?')).toBe(true)
  expect(store.comments.map(({ content }) => content)[0]).toBe('Which one?')
  expect(store.getCommentsForFile('docs/setup.md').map(({ lineNumber }) => lineNumber)).toEqual([3, 12])
  expect(store.formattedForAgent).toBe(`<user_comments>
  <file path="docs/setup.md">
    <comment line="3">a <b> & "c"
second line</comment>
    <comment line="12">Which one?</comment>
  </file>
  <file path="README.md">
    <comment line="1">Too long</comment>
    <comment line="1">And too old</comment>
  </file>
</user_comments>`)

  const told = store.comments.map(({ id, content }) => ({ id, content }))
  store.updateComment(first, 'Or 8080?')
  const { id, filePath, lineNumber } = store.comments[1]!
  store.write({ id, filePath, lineNumber, text: 'half a' })
  comment('README.md', 2, 'New')
  store.forgetTold(told)
  expect(store.comments.map(({ content }) => content)).toEqual(['Or 8080?', 'a <b> & "c"\nsecond line', 'New'])
})

test('a comment above the limit is refused, so that the caller keeps its text', () => {
  const add = vi.spyOn(toastManager, 'add').mockReturnValue('')
  for (let line = 1; line <= 200; line++) comment('a', line, 'x')
  expect(add).not.toHaveBeenCalled()
  expect(comment('a', 201, 'x')).toBeUndefined()
  expect([store.count, add.mock.calls.length]).toEqual([200, 1])
})

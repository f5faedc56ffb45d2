import { expect, test } from 'vitest'

import { promptDraft } from './index.ts'

test('a last key in the closing dialog does not bring back a prompt that was used', async () => {
  const draft = promptDraft.open('p')
  promptDraft.change(draft, { text: 'Fix it' })
  expect(promptDraft.open('p').text).toBe('Fix it')
  const creation = promptDraft.use(draft, 'p', 't', Promise.resolve())
  promptDraft.change(draft, { text: 'Fix it!' })
  expect(promptDraft.open('p').text).toBe('')
  await creation
  promptDraft.change(draft, { text: 'Fix it!!' })
  expect(promptDraft.open('p').text).toBe('')
})

import { expect, test } from 'vitest'

import { withVisibleMarks } from './index.ts'

test('characters that turn the direction of a name are shown as signs', () => {
  expect(withVisibleMarks('a\u202Egpj.exe')).toBe('a[U+202E]gpj.exe')
  expect(withVisibleMarks('\u200Fשלום\u2069 – naïve.txt')).toBe('[U+200F]שלום[U+2069] – naïve.txt')
  expect(withVisibleMarks(undefined)).toBeUndefined()
})

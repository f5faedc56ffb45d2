import { expect, test } from 'vitest'

import { toEditorText, toFileText } from './file-form.ts'
import { findLineChanges } from './line-changes.ts'

test.each([
  ['a\r\nb\r\n', 'a\nB\nc\n', 'a\r\nB\r\nc\r\n'],
  ['\uFEFFa\n', 'b\n', '\uFEFFb\n'],
  ['a\nb\r\nc\nd\r\ne', 'a\nb\nnew\nc\nD\ne\nmore', 'a\nb\r\nnew\nc\nD\r\ne\nmore'],
  ['a\rb\nc\n', 'a\nc\n', 'a\rc\n'],
  ['', 'a\nb', 'a\nb'],
])('a file with the format of %j can be edited and keeps that format', (file, typed, saved) => {
  expect(toFileText(typed, file)).toBe(saved)
  expect(toEditorText(saved)).toBe(typed)
  expect(toFileText(toEditorText(file), file)).toBe(file)
})

test('line changes turn one text into the other, and are few', () => {
  let state = 4
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
  const lines = (count: number) => Array.from({ length: random() * count }, () => 'abcde'[Math.trunc(random() * 5)]!)
  const apply = (before: string[], after: string[]) => {
    const result = [...before]
    for (const { start, end, newStart, newEnd } of findLineChanges(before, after).toReversed())
      result.splice(start, end - start, ...after.slice(newStart, newEnd))
    return result
  }
  for (let round = 0; round < 500; round++) {
    const [before, after] = [lines(12), lines(12)]
    expect(apply(before, after)).toEqual(after)
  }
  const long = lines(3000)
  expect(apply(long, long.toReversed())).toEqual(long.toReversed())

  const text = Array.from({ length: 5000 }, (_, i) => `line ${i}`)
  const changed = text.with(10, 'x').toSpliced(4000, 2)
  expect(findLineChanges(text, changed)).toEqual([
    { start: 10, end: 11, newStart: 10, newEnd: 11 },
    { start: 4000, end: 4002, newStart: 4000, newEnd: 4000 },
  ])
})

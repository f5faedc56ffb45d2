import { expect, test } from 'vitest'

import { findMovedLine } from './moving-lines.ts'

const lines = (text: string) => text.split('')

test.each([
  ['moves down with lines that were added above', 'abc', 'xyabc', 2, 4],
  ['moves up with lines that were removed above', 'abc', 'c', 3, 1],
  ['stays when only lines below it change', 'abc', 'abxyz', 2, 2],
  ['is the same one of several equal lines', 'a}b}', 'a}xyb}', 4, 6],
  ['stays at its place when its own text changes', 'abc', 'xaBc', 2, 3],
  ['stays within a text that is shorter now', 'abc', 'a', 3, 1],
])('a line %s', (_, before, after, lineNumber, expected) => {
  const lineContent = lines(before)[lineNumber - 1]!
  expect(findMovedLine(lines(before), lines(after), { lineNumber, lineContent })).toBe(expected)
})

test.each([
  ['stays where its text is', 3, 'b', 3],
  ['is found above', 5, 'b', 3],
  ['is found below, at the nearest place', 2, 'x', 1],
  ['keeps its number when its text is gone', 2, 'gone', 2],
  ['keeps its number when it is blank', 3, '', 3],
  ['stays within a text that is shorter now', 9, 'gone', 6],
])('a line of an unknown version %s', (_, lineNumber, lineContent, expected) => {
  expect(findMovedLine([], ['x', 'a', 'b', '', 'c', 'x'], { lineNumber, lineContent })).toBe(expected)
})

/*
 * Checks how `findLine` finds a line again by its text in six lines, where "x" stands twice, so
 * that the nearer one has to win.
 */
import { expect, test } from 'vitest'

import { findLine } from './use-moving-lines.ts'

test.each([
  ['stays where its text is', 3, 'b', 3],
  ['is found above', 5, 'b', 3],
  ['is found below, at the nearest place', 2, 'x', 1],
  ['keeps its number when its text is gone', 2, 'gone', 2],
  ['keeps its number when it is blank', 3, '', 3],
  ['stays within a text that is shorter now', 9, 'gone', 6],
])('a line %s', (_, lineNumber, lineContent, expected) => {
  const lines = ['x', 'a', 'b', '', 'c', 'x']
  // Editor lines count from 1, array items from 0.
  const text = { getLineCount: () => lines.length, getLineContent: (line: number) => lines[line - 1]! }
  expect(findLine(text, { lineNumber, lineContent })).toBe(expected)
})

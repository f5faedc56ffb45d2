import { expect, test } from 'vitest'

import { moveTo } from './index.ts'

test('an id takes the place of another one, and a missing one changes nothing', () => {
  expect(moveTo(['a', 'b', 'c'], 'a', 'c')).toEqual(['b', 'c', 'a'])
  expect(moveTo(['a', 'b', 'c'], 'c', 'a')).toEqual(['c', 'a', 'b'])
  expect(moveTo(['a', 'b', 'c'], 'c', 'gone')).toEqual(['a', 'b', 'c'])
  expect(moveTo(['a', 'b', 'c'], 'gone', 'a')).toEqual(['a', 'b', 'c'])
})

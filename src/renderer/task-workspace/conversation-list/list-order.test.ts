import { expect, test } from 'vitest'

import { orderConversations, reorderIds } from './list-order.ts'

test('the most recently used comes first, unless there is a manual order', () => {
  const all = [
    { id: 'never', lastInteractedAt: null },
    { id: 'old', lastInteractedAt: '2026-01-01T00:00:00Z' },
    { id: 'new', lastInteractedAt: '2026-01-02T00:00:00Z' },
  ]
  expect(orderConversations(all, undefined)).toEqual(['new', 'old', 'never'])
  expect(orderConversations(all, ['never', 'deleted', 'old'])).toEqual(['new', 'never', 'old'])
})

test.each([
  ['a', 3, 'bcade'],
  ['a', 2, 'bacde'],
  ['e', 0, 'eabcd'],
  ['c', 2, 'abcde'],
  ['c', 3, 'abcde'],
  ['a', 5, 'bcdea'],
  ['x', 0, 'abcde'],
])('%s is moved to gap %i', (id, gap, order) => {
  expect(reorderIds('abcde'.split(''), id, gap).join('')).toBe(order)
})

/*
 * Checks the tab strip functions, which change a plain state object in place, by writing the state
 * before and after a call as a short text.
 */
import { expect, test } from 'vitest'

import {
  reorderTabIds,
  setNextTabActive,
  setPreviousTabActive,
  setTabActiveIndex,
  type TabStripState,
} from './index.ts'
import { addTabId, removeTabId } from './tab-strip.ts'

/** Creates tabs from a text such as "a b* c", where b is active. */
function strip(text: string): TabStripState {
  // An empty text splits into one empty name, which the filter drops, so that it means no tabs.
  const names = text.split(' ').filter(Boolean)
  const active = names.find(name => name.endsWith('*'))?.slice(0, -1)
  return { tabOrder: names.map(name => name.replace('*', '')), activeTabId: active }
}

test.each([
  ['the active tab gives way to its right neighbour', 'a b* c', 'b', 'a c*'],
  ['the active last tab gives way to the new last one', 'a b c*', 'c', 'a b*'],
  ['another tab leaves the active one alone', 'a b* c', 'a', 'b* c'],
  ['the only tab leaves none', 'a*', 'a', ''],
  ['an unknown tab changes nothing', 'a b*', 'x', 'a b*'],
])('closing %s', (_, before, id, after) => {
  const tabs = strip(before)
  removeTabId(tabs, id)
  expect(tabs).toEqual(strip(after))
})

test('the next and previous tab stop at the ends', () => {
  const tabs = strip('a b* c')
  const walk = (step: () => void) => {
    step()
    return tabs.activeTabId
  }
  const next = () => setNextTabActive(tabs)
  const previous = () => setPreviousTabActive(tabs)
  expect([walk(next), walk(next), walk(previous), walk(previous), walk(previous)]).toEqual(['c', 'c', 'b', 'a', 'a'])
  expect([8, 1, -1].map(index => walk(() => setTabActiveIndex(tabs, index)))).toEqual(['c', 'b', 'b'])
  // An unknown id has index -1. Previous then looks at index -2 and changes nothing, while next
  // looks at index 0 and selects a.
  tabs.activeTabId = 'gone'
  expect([walk(previous), walk(next)]).toEqual(['gone', 'a'])
})

test('tabs are added only once, and can be moved', () => {
  const tabs = strip('a b* c')
  addTabId(tabs, 'a')
  addTabId(tabs, 'd')
  // The target index counts after the removal: b c d takes in a at 2 and becomes b c a d.
  reorderTabIds(tabs, 0, 2)
  expect(tabs).toEqual(strip('b* c a d'))
})

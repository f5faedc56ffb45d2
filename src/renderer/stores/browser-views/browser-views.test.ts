/*
 * Checks how typed text becomes an address or a search, how an address is displayed, and what the
 * history keeps in localStorage.
 */
import { expect, test } from 'vitest'

import { BrowserHistoryStore } from './browser-history.ts'
import { displayUrl, sanitizeUrl } from './index.ts'

test.each([
  [' localhost:5173/a b ', 'http://localhost:5173/a b'],
  ['LOCALHOST', 'http://LOCALHOST'],
  ['127.0.0.1', 'http://127.0.0.1'],
  ['192.168.0.4:80', 'https://192.168.0.4:80'],
  ['example.org/a b', 'https://example.org/a b'],
  ['HTTPS://a.b', 'HTTPS://a.b'],
  ['about:blank', 'about:blank'],
])('%j is an address', (typed, url) => expect(sanitizeUrl(typed)).toBe(url))

// Text counts as an address only if no space or slash comes before its first dot. The last case
// shows that the text is encoded, as a raw & would cut the query to "a".
test.each(['react', 'what is node.js', '.org', 'a/b.c', 'a&b=c'])('%j is searched on the web', typed => {
  const { pathname, searchParams } = new URL(sanitizeUrl(typed))
  expect([pathname, searchParams.get('q')]).toEqual(['/search', typed])
})

test('an address is shown without its last slash', () => {
  expect(['about:blank', 'https://a.b/', 'https://a.b//'].map(displayUrl)).toEqual(['', 'https://a.b', 'https://a.b/'])
})

test('the history keeps the latest 500 pages without duplicates, even after a restart', () => {
  localStorage.clear()
  const history = new BrowserHistoryStore()
  // This adds 501 pages, so page 0 drops out. Adding page 9 again moves it to the front, and the
  // length stays 500.
  for (let page = 0; page <= 500; page++) history.add(`https://a.b/${page}`)
  for (const page of ['about:blank', '', 'https://a.b/9']) history.add(page)
  // A second store reads the list back from localStorage, as after a restart.
  const { urls } = new BrowserHistoryStore()
  expect([urls.length, urls[0], urls[1], urls.includes('https://a.b/0')]).toEqual([
    500,
    'https://a.b/9',
    'https://a.b/500',
    false,
  ])
  // A blank text matches every page, so only the limit of 8 applies.
  expect(history.search(' ')).toHaveLength(8)
  // Upper case is ignored. Eleven pages match, and 121, 120 and 12 fall beyond the limit.
  expect(history.search('B/12')).toEqual([
    'https://a.b/129',
    'https://a.b/128',
    'https://a.b/127',
    'https://a.b/126',
    'https://a.b/125',
    'https://a.b/124',
    'https://a.b/123',
    'https://a.b/122',
  ])
  // This is not valid JSON, so parsing throws and the history starts empty.
  localStorage.setItem('tolvan:browser-history', 'no list')
  expect(new BrowserHistoryStore().urls).toEqual([])
})

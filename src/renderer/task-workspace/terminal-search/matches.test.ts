import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { cellsOf, collectTerminalSearchMatches, getNextTerminalSearchIndex } from './matches.ts'

async function print(text: string) {
  const terminal = new Terminal({ cols: 10, rows: 4, allowProposedApi: true })
  await new Promise<void>(resolve => terminal.write(text, resolve))
  const buffer = terminal.buffer.active
  /** Returns the row and the cells of each match. */
  const find = (query: string) =>
    collectTerminalSearchMatches(buffer, query).map(match => [match.row, ...Object.values(cellsOf(buffer, match))])
  return { buffer, find }
}

test('finds text in any case, across wrapped rows but not across lines', async () => {
  const { find } = await print('aaaa\r\nan Error h\r\nere\r\n12345678wrapped')
  expect(find('aa')).toEqual([
    [0, 0, 2],
    [0, 2, 2],
  ])
  expect(find('ERROR')).toEqual([[1, 3, 5]])
  expect(find('here')).toEqual([])
  expect(find('wrapped')).toEqual([[3, 8, 7]])
  expect(find('')).toEqual([])
})

test('returns the right cells for wide characters, even if one was moved to the next row', async () => {
  const { find } = await print('日本 oke\u0301😀end\r\n123456789日本語')
  expect(find('ok')).toEqual([[0, 5, 2]])
  expect(find('end')).toEqual([[0, 9, 3]])
  expect(find('9日本')).toEqual([[2, 8, 6]])
})

test('stepping wraps around at both ends, and continues from a match that has disappeared', () => {
  const matches = [1, 3, 5].map(row => ({ row, col: 0, length: 2 }))
  const step = (row: number | undefined, direction: 'next' | 'prev') =>
    getNextTerminalSearchIndex(matches, row === undefined ? undefined : { row, col: 0, length: 2 }, direction)
  expect([undefined, 1, 5, 4, 9].map(row => step(row, 'next'))).toEqual([0, 1, 0, 2, 0])
  expect([undefined, 1, 5, 4, 0].map(row => step(row, 'prev'))).toEqual([2, 2, 1, 1, 2])
  expect(getNextTerminalSearchIndex([], undefined, 'next')).toBe(-1)
})

import { Terminal } from '@xterm/xterm'
import { expect, test } from 'vitest'

import { cellsOf, getNextTerminalSearchIndex } from './matches.ts'
import { TerminalText } from './terminal-text.ts'

async function print(text: string) {
  const terminal = new Terminal({ cols: 10, rows: 4, scrollback: 50_000, allowProposedApi: true })
  const write = (more: string) => new Promise<void>(resolve => terminal.write(more, resolve))
  await write(text)
  const buffer = terminal.buffer.active
  const terminalText = new TerminalText(terminal)
  /** Returns the row and the cells of each match. */
  const find = async (query: string) =>
    (await terminalText.search(query))?.map(match => [match.row, ...Object.values(cellsOf(buffer, match))])
  return { write, find }
}

test('finds text in any case, across wrapped rows but not across lines', async () => {
  const { find } = await print('aaaa\r\nan Error h\r\nere\r\n12345678wrapped')
  expect(await find('aa')).toEqual([
    [0, 0, 2],
    [0, 2, 2],
  ])
  expect(await find('ERROR')).toEqual([[1, 3, 5]])
  expect(await find('here')).toEqual([])
  expect(await find('wrapped')).toEqual([[3, 8, 7]])
  expect(await find('')).toEqual([])
})

test('returns the right cells for wide characters, even if one was moved to the next row', async () => {
  const { find } = await print('日本 oke\u0301😀end\r\n123456789日本語')
  expect(await find('ok')).toEqual([[0, 5, 2]])
  expect(await find('end')).toEqual([[0, 9, 3]])
  expect(await find('9日本')).toEqual([[2, 8, 6]])
})

test('a very long line is searched in short turns, while the terminal removes its oldest rows', async () => {
  const { write, find } = await print(`start\r\n${'0123456789'.repeat(60_000)}`)
  let turns = 0
  const timer = setInterval(() => turns++)
  const search = find('90')
  await write('\r\n\r\nThe END'.repeat(20))
  const matches = await search
  clearInterval(timer)
  // Of the 50,004 rows that are left, the last 40 came later, and the last digit before them has no successor.
  expect([matches?.length, matches?.[0], matches?.at(-1)]).toEqual([49_963, [0, 9, 2], [49_962, 9, 2]])
  expect(turns).toBeGreaterThan(1)
  expect(await find('end')).toHaveLength(20)
  expect(await find('start')).toEqual([])
})

test('stepping wraps around at both ends, and continues from a match that has disappeared', () => {
  const matches = [1, 3, 5].map(row => ({ row, col: 0, length: 2 }))
  const step = (row: number | undefined, direction: 'next' | 'prev') =>
    getNextTerminalSearchIndex(matches, row === undefined ? undefined : { row, col: 0, length: 2 }, direction)
  expect([undefined, 1, 5, 4, 9].map(row => step(row, 'next'))).toEqual([0, 1, 0, 2, 0])
  expect([undefined, 1, 5, 4, 0].map(row => step(row, 'prev'))).toEqual([2, 2, 1, 1, 2])
  expect(getNextTerminalSearchIndex([], undefined, 'next')).toBe(-1)
})

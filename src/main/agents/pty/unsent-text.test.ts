import { expect, test } from 'vitest'

import { countUnsent, typedText } from './unsent-text.ts'

test.each([
  ['text', 'fix it', 6],
  ['a sent line', 'fix it\r', 0],
  ['text after a sent line', 'ls\rfix', 3],
  ['text that was taken back', 'fix\x7f\x7f\x7f\x7f', 0],
  ['a line that was given up', 'fix it\x03', 0],
  ['a pasted text of two lines', '\x1b[200~one\rtwo\r\x1b[201~', 8],
  ['a line within a message', 'one\x1b\r', 3],
  ['keys that write nothing', '\x1b[A\x1bOB\x1b[1;5C\x1b[15~\t', 0],
  ['the mouse and the focus', '\x1b[<35;10;4M\x1b[M !!\x1b[I\x1b[O', 0],
  ['answers of the terminal', '\x1b[>0;276;0c\x1b]11;rgb:1c/1f/24\x1b\\\x1bP1$r0m\x1b\\\x1b[12;40R', 0],
])('%s', (_, sent, count) => {
  expect(countUnsent(0, typedText(sent))).toBe(count)
})

test('a long text with beginnings of answers does not block the program', () => {
  const before = process.threadCpuUsage()
  for (const start of ['\x1b]', '\x1bP', '\x1b[200~']) typedText(start.repeat(200_000))
  // CPU time in microseconds, which does not depend on how busy the machine is.
  expect(process.threadCpuUsage(before).user).toBeLessThan(3_000_000)
})

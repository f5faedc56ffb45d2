import { expect, test } from 'vitest'

import { endTreeOnWindows } from './windows-end.ts'

test.each([
  ['has started', ['/pid 12 /t /f', 'close the terminal']],
  ['could not be started', []],
])('on Windows a program that is ended before it %s ends alone', async (event, expected) => {
  const done: string[] = []
  const terminal = { pid: 0, kill: () => void done.push('close the terminal') }
  let hasEnded = false
  const end = endTreeOnWindows(
    terminal,
    () => hasEnded,
    async args => done.push(args.join(' ')),
  )
  expect(done).toEqual([])
  if (event === 'has started') terminal.pid = 12
  else hasEnded = true
  await end
  expect(done).toEqual(expected)
})

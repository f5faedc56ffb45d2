import { expect, test, vi } from 'vitest'

import { createOutsideOpener } from './open-external.ts'

const CHROME = '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome'

test.each([
  ['darwin', 1, [[CHROME, 'https://a.example/']]],
  ['linux', 2, []],
] as const)('an address that %s gives back to our own browser is not sent in a circle', (system, openings, starts) => {
  const start = vi.fn()
  const open = vi.fn((url: string) => {
    // The person's browser is the program that also shows our window.
    if (open.mock.calls.length < 2) outside(url)
    return Promise.resolve()
  })
  const outside = createOutsideOpener(CHROME, system, open, start)
  outside('https://a.example/')
  expect([open.mock.calls.length, start.mock.calls]).toEqual([openings, starts])
})

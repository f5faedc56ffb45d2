import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { expect, onTestFinished, test, vi } from 'vitest'

import { createOutsideOpener, openExternal } from './open-external.ts'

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

test.runIf(process.platform === 'linux')(
  'links of our page that macOS gives back are opened once, also two at a time',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'tolvan-opener-'))
    writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\n', { mode: 0o755 })
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    const open = vi.fn(async () => {})
    const start = vi.fn()
    const outside = createOutsideOpener(CHROME, 'darwin', open, start)
    const links = ['https://b.example/', 'https://c.example/']
    for (const link of links) await openExternal(link)
    for (const link of links) outside(link)
    expect(start.mock.calls).toEqual(links.map(link => [CHROME, link]))
    expect(open).not.toHaveBeenCalled()
  },
)

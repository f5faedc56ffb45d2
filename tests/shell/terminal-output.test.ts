import { afterAll, beforeAll, expect, test } from 'vitest'

import type { Bridge } from '#shared/bridge.ts'

import { openTerminals, type OpenTerminals } from '../support/open-terminals.ts'
import { waitFor } from '../support/wait-for.ts'

type ReadingPage = { tolvan: Bridge; seen: string }

let window: OpenTerminals
beforeAll(async () => {
  window = await openTerminals()
})
afterAll(() => window.close())

/**
 * Follows a session like a terminal: gets the latest output, then all that follows. `taking` is how many milliseconds
 * each piece takes.
 */
function follow(id: string, taking = 0): Promise<void> {
  return window.page.evaluate(
    async ([session, ms]) => {
      const page = globalThis as unknown as ReadingPage
      page.seen = (await page.tolvan.invoke('pty.subscribe', session)) as string
      page.tolvan.eventOn(`pty:data.${session}`, text => {
        page.seen += text as string
        return ms > 0 ? new Promise(resolve => setTimeout(resolve, ms)) : undefined
      })
    },
    [id, taking] as const,
  )
}

/** The numbers that the page has received, one per line: how many, the last one, and those around the first gap. */
function seen(): Promise<{ count: number; last: number; gap: number[] }> {
  return window.page.evaluate(() => {
    const text = (globalThis as unknown as ReadingPage).seen
    // The first line may have been cut.
    const numbers = text.split('\r\n').slice(1, -1).map(Number)
    const gap = numbers.findIndex((number, index) => index > 0 && number !== numbers[index - 1]! + 1)
    return { count: numbers.length, last: numbers.at(-1) ?? 0, gap: gap < 0 ? [] : numbers.slice(gap - 1, gap + 1) }
  })
}

test('a page that loads while a program prints gets every line once', async () => {
  const counter = window.run('p:t:counter', 'exec 3<> <(:); for ((i = 0; ; i++)); do echo $i; read -t 0.002 -u 3; done')
  for (let load = 0; load < 5; load++) {
    await window.page.reload()
    await follow('p:t:counter')
    const { last } = await seen()
    await waitFor('more numbers', async () => (await seen()).last > last + 100)
    expect((await seen()).gap).toEqual([])
  }
  counter.kill()
})

test('a slow page gets every line of a large output once', async () => {
  // Output that the last program still prints must not reach this test.
  await window.page.reload()
  await follow('p:t:flood', 20)
  window.run('p:t:flood', 'seq 0 400000')
  await waitFor('the last number', async () => (await seen()).last === 400_000)
  expect(await seen()).toEqual({ count: 400_000, last: 400_000, gap: [] })
})

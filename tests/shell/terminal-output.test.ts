import { afterAll, beforeAll, expect, test } from 'vitest'

import { PtySessionRegistry, spawnLocalPty } from '../../src/main/agents/pty/index.ts'
import { createMainAdapter } from '../../src/main/core/events/index.ts'
import type { Bridge } from '../../src/shared/bridge.ts'
import { createEventEmitter } from '../../src/shared/event-emitter.ts'
import { openShell, removeFolder, type OpenShell } from '../support/open-shell.ts'
import { waitFor } from '../support/wait-for.ts'

type ReadingPage = { tolvan: Bridge; seen: string }

let window: OpenShell
let registry: PtySessionRegistry

beforeAll(async () => {
  window = await openShell()
  const { bridge } = window.shell
  registry = new PtySessionRegistry({
    ...createEventEmitter(createMainAdapter(bridge)),
    backlog: topic => bridge.backlog(topic),
    whenDrained: (topic, callback) => bridge.whenDrained(topic, callback),
  })
  bridge.handle('pty.subscribe', id => registry.subscribe(id as string))
  bridge.open()
})
afterAll(async () => {
  await window.close()
  removeFolder(window.userData)
})

function run(id: string, script: string) {
  const env = { PATH: process.env.PATH! }
  const session = spawnLocalPty({ id, command: '/bin/bash', args: ['-c', script], cwd: '/', env, cols: 80, rows: 24 })
  registry.register(id, session, { preserveBufferOnExit: true })
  return session
}

/** Follows a session as a terminal does: the latest output, then what comes. `taking` is how long each piece takes. */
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

/** The numbers that the page has got, one a line: the last one, and those around the first gap. */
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
  const counter = run('p:t:counter', 'exec 3<> <(:); for ((i = 0; ; i++)); do echo $i; read -t 0.002 -u 3; done')
  for (let load = 0; load < 5; load++) {
    await window.page.reload()
    await follow('p:t:counter')
    const { last } = await seen()
    await waitFor('more numbers', async () => (await seen()).last > last + 100)
    expect((await seen()).gap).toEqual([])
  }
  counter.kill()
})

test('a page that is slow gets every line of a flood once', async () => {
  await follow('p:t:flood', 20)
  run('p:t:flood', 'seq 0 400000')
  await waitFor('the last number', async () => (await seen()).last === 400_000)
  expect(await seen()).toEqual({ count: 400_000, last: 400_000, gap: [] })
})

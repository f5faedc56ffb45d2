import { writeFileSync } from 'node:fs'
import { join } from 'node:path'

import type { Terminal } from '@xterm/xterm'
import type { Page } from 'playwright-core'

import type { Bridge } from '#shared/bridge.ts'

import { compareTimes, median, type BenchRow } from '../support/bench.ts'
import { openTerminals } from '../support/open-terminals.ts'
import { openPlainTerminal } from '../support/plain-terminal.ts'

declare const tolvanEvents: unknown[]
type TerminalPage = { tolvan: Bridge; openTerminal(id: string): Promise<Terminal> }

export const rows: BenchRow[] = [
  // The first, since this process is busy for a while with what the others leave in its memory.
  {
    name: '50 idle terminals, share of one core',
    limit: 0.6,
    unit: '%',
    run: idleTerminals,
  },
  {
    name: 'a key to its echo from a program in a terminal while three others pour out text',
    limit: 10,
    unit: 'ms',
    run: echoUnderLoad,
  },
  {
    name: 'text from a program to the screen, against the same text in a plain xterm page',
    limit: 1,
    unit: 'times',
    run: textToScreen,
  },
]

async function echoUnderLoad(): Promise<number> {
  const terminals = await openTerminals()
  try {
    const floods = ['p:t:1', 'p:t:2', 'p:t:3']
    for (const id of floods) terminals.run(id, 'yes "$(seq 20 | tr "\\n" " ")"')
    terminals.run('p:t:quiet', 'stty raw -echo; exec cat')
    const times = await terminals.page.evaluate(async sessions => {
      const { tolvan } = globalThis as unknown as TerminalPage
      for (const id of sessions) tolvan.eventOn(`pty:data.${id}`, () => {})
      const all: number[] = []
      for (let round = 0; round < 300; round++) {
        const pressed = performance.now()
        await new Promise<void>(resolve => {
          const stop = tolvan.eventOn('pty:data.p:t:quiet', () => {
            stop()
            resolve()
          })
          tolvan.eventSend('pty:input.p:t:quiet', 'x')
        })
        all.push(performance.now() - pressed)
        await new Promise(resolve => setTimeout(resolve, 30))
      }
      return all
    }, floods)
    return median(times)
  } finally {
    await terminals.close()
  }
}

async function idleTerminals(): Promise<number> {
  const terminals = await openTerminals()
  try {
    for (let i = 0; i < 50; i++) terminals.run(`p:t:${i}`, 'echo ready; exec cat')
    await new Promise(resolve => setTimeout(resolve, 3000))
    const before = process.cpuUsage()
    const started = performance.now()
    await new Promise(resolve => setTimeout(resolve, 10_000))
    const { user, system } = process.cpuUsage(before)
    return ((user + system) / 1000 / (performance.now() - started)) * 100
  } finally {
    await terminals.close()
  }
}

async function textToScreen(): Promise<number> {
  const terminals = await openTerminals()
  const file = join(terminals.userData, 'text')
  const lines = Array.from(
    { length: 100_000 },
    (_, i) => `\x1b[32m✓\x1b[39m src/file-${i}.ts \x1b[2m(${i % 97} tests)\x1b[22m\n`,
  )
  // The title is reported after all text before it was processed.
  writeFileSync(file, `${lines.join('')}\x1b]0;done\x07`)
  const script = `stty -echo; while read -r; do cat '${file}'; done`
  const plain = await openPlainTerminal(script)
  try {
    terminals.run('p:t:text', script)
    await terminals.page.evaluate(async () => {
      const { tolvan, openTerminal } = globalThis as unknown as TerminalPage
      const terminal = await openTerminal('p:t:text')
      const type = (text: string) => {
        // The events that a tested window records are not part of the program.
        tolvanEvents.length = 0
        tolvan.eventSend('pty:input.p:t:text', text)
      }
      Object.assign(globalThis, { terminal, type })
    })
    const { ours, theirs } = await compareTimes(
      () => showText(terminals.page),
      () => showText(plain.page),
      15,
    )
    return ours / theirs
  } finally {
    await plain.close()
    await terminals.close()
  }
}

function showText(page: Page): Promise<void> {
  return page.evaluate(() => {
    const { terminal, type } = globalThis as unknown as { terminal: Terminal; type(text: string): void }
    return new Promise<void>(resolve => {
      const title = terminal.onTitleChange(() => {
        title.dispose()
        requestAnimationFrame(() => resolve())
      })
      type('\n')
    })
  })
}

import type { Bridge } from '../../src/shared/bridge.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { openTerminals } from '../support/open-terminals.ts'

type TerminalPage = { tolvan: Bridge }

export const rows: BenchRow[] = [
  {
    name: 'a key to its echo from a program in a terminal while three others pour out text',
    limit: 16,
    unit: 'ms',
    run: echoUnderLoad,
  },
  {
    name: '50 idle terminals, share of one core',
    limit: 1,
    unit: '%',
    run: idleTerminals,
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

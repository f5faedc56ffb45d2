import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { PtySessionRegistry } from './session-registry.ts'
import { TestProgram, TestWindow } from './testing.ts'

const ID = 'p:t:c'
const CAP = 65_536

let window: TestWindow
let registry: PtySessionRegistry
const data = () => window.on(`pty:data.${ID}`)
const exits = () => window.on(`pty:exit.${ID}`)
function run(options?: { preserveBufferOnExit: boolean }) {
  const program = new TestProgram(ID)
  registry.register(ID, program, options)
  return program
}

beforeEach(() => {
  vi.useFakeTimers()
  window = new TestWindow()
  registry = new PtySessionRegistry(window.events)
})
afterEach(() => void vi.useRealTimers())

test('output goes out at once after a quiet frame, and then once a frame', () => {
  const program = run()
  program.print('a')
  expect(data()).toEqual(['a'])
  program.print('b')
  vi.advanceTimersByTime(10)
  program.print('c')
  expect(data()).toEqual(['a'])
  vi.advanceTimersByTime(6)
  expect(data()).toEqual(['a', 'bc'])
  vi.advanceTimersByTime(16)
  expect(vi.getTimerCount()).toBe(0)
  program.print('d')
  expect(data()).toEqual(['a', 'bc', 'd'])
})

test('a view that comes late gets the latest output, and nothing of it again', () => {
  expect(registry.subscribe(ID)).toBe('')
  const program = run()
  program.print('first ')
  program.print('second ')
  const replay = registry.subscribe(ID)
  const seen = data().length
  program.print('third')
  vi.advanceTimersByTime(16)
  expect(replay + data().slice(seen).join('')).toBe('first second third')

  for (let line = 0; line < 20_000; line++) program.print(`${line}\n`)
  const all = `first second third${Array.from({ length: 20_000 }, (_, line) => `${line}\n`).join('')}`
  expect(registry.subscribe(ID)).toBe(all.slice(-CAP))
})

test('the rest of the output comes before the exit, and stays only where that is wished', () => {
  const program = run()
  program.print('a')
  program.print('b')
  program.end({ exitCode: 1 })
  expect(window.received.map(message => message.data)).toEqual(['a', 'b', { exitCode: 1 }])
  expect(registry.get(ID)).toBeUndefined()
  expect(registry.subscribe(ID)).toBe('')

  const script = run({ preserveBufferOnExit: true })
  script.print('done')
  script.end()
  expect(registry.get(ID)).toBeUndefined()
  expect(registry.subscribe(ID)).toBe('done')
  run()
  expect(registry.subscribe(ID)).toBe('')
})

test('a program that was replaced is neither heard nor typed into any more', () => {
  const old = run()
  old.print('old')
  registry.unregister(ID)
  expect([registry.get(ID), registry.subscribe(ID)]).toEqual([undefined, ''])
  old.print(', still there')
  vi.advanceTimersByTime(16)
  expect(data()).toEqual(['old', ', still there'])

  old.print('lost')
  const next = run()
  window.send(`pty:input.${ID}`, 'key')
  expect(old.typed).toEqual([])
  expect(next.typed).toEqual(['key'])
  old.print('late')
  old.end()
  vi.advanceTimersByTime(16)
  expect(registry.get(ID)).toBe(next)
  expect(exits()).toEqual([])
  next.print('new')
  expect(data().slice(2)).toEqual(['new'])

  next.end()
  window.send(`pty:input.${ID}`, 'key')
  expect(next.typed).toEqual(['key'])
})

test('a window that is behind stops the program, and misses nothing', () => {
  const program = run()
  const lines = Array.from({ length: 60_000 }, (_, line) => `${line}\n`)
  let printed = 0
  const print = (until: number) => {
    while (printed < until && !program.paused) program.print(lines[printed++]!)
  }
  print(100)
  window.fallBehind()
  vi.advanceTimersByTime(16)
  print(200)
  vi.advanceTimersByTime(16)

  // A view that comes now has not been sent yet what waits for the window.
  const before = data().length
  const replay = registry.subscribe(ID)
  print(lines.length)
  expect(program.paused).toBe(true)
  expect(vi.getTimerCount()).toBe(1)
  window.catchUp()
  expect(program.paused).toBe(false)
  print(lines.length)
  program.end()
  expect(printed).toBe(lines.length)
  expect(replay + data().slice(before).join('') === lines.join('')).toBe(true)
  expect(exits()).toHaveLength(1)
})

test('an ended program’s last output and exit reach a window that is behind before its successor’s', () => {
  const old = run()
  window.fallBehind()
  old.print('a')
  old.print('b')
  old.end()
  run().print('c')
  window.catchUp()
  expect(window.received.map(message => message.data)).toEqual(['a', 'b', { exitCode: 0 }, 'c'])
})

test('a window that stands still does not stop the work for ever', () => {
  const program = run()
  window.fallBehind()
  program.print('first')
  while (!program.paused) program.print('x'.repeat(1000))
  vi.advanceTimersByTime(5000)
  expect(program.paused).toBe(false)
  for (let line = 0; line < 100_000; line++) program.print(`${line}\n`)
  expect(program.paused).toBe(false)
  window.catchUp()
  program.print('last')
  vi.advanceTimersByTime(16)
  const [first, ...latest] = data() as string[]
  expect([first, latest.pop()]).toEqual(['first', 'last'])
  expect(latest.join('')).toHaveLength(CAP)
  expect(latest.at(-1)!.endsWith('99998\n99999\n')).toBe(true)
})

import { spawn, type ChildProcess } from 'node:child_process'
import { chmodSync, chownSync, existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync } from 'node:fs'
import { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { handOver } from './hand-over.js'
import { claimInstance } from './instance.ts'

/** A start that keeps running if it is the first one, and prints the arguments that later starts hand to it. */
const START = `
  import { claimInstance } from ${JSON.stringify(join(import.meta.dirname, 'instance.ts'))}
  const [userData, name] = process.argv.slice(1)
  const instance = await claimInstance(userData, [name], args => console.log('got ' + args) ?? true)
  console.log(instance ? 'first' : 'handed over')
  if (instance) process.stdin.on('close', () => process.exit()).resume()`

let folder: string
const started: ChildProcess[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-instance-'))
})
afterEach(() => {
  for (const child of started.splice(0)) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, maxRetries: 5 })
})

function start(name: string): Promise<{ child: ChildProcess; isFirst: boolean; output: () => string }> {
  const child = spawn(process.execPath, ['--input-type=module', '-e', START, folder, name], {
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  started.push(child)
  let text = ''
  return new Promise(resolve => {
    child.stdout.on('data', data => {
      text += String(data)
      const [, said] = /^(first|handed over)$/m.exec(text) ?? []
      if (said) resolve({ child, isFirst: said === 'first', output: () => text })
    })
  })
}

test('of many simultaneous starts only one stays, even after a crash, and gets the arguments of the others', async () => {
  for (let round = 0; round < 3; round++) {
    const starts = await Promise.all(['a', 'b', 'c', 'd', 'e'].map(start))
    const [first, ...others] = starts.filter(({ isFirst }) => isFirst)
    expect(others).toEqual([])
    await vi.waitFor(() => expect(first!.output().match(/^got /gm)).toHaveLength(4))
    const ended = new Promise(resolve => first!.child.once('exit', resolve))
    first!.child.kill('SIGKILL')
    await ended
  }
})

test.each([
  ['earlier', -60],
  ['by the clock later', 3600],
])('a start that was killed %s does not block the next one', async (_, seconds) => {
  const gate = join(folder, 'starting')
  mkdirSync(gate)
  const time = Date.now() / 1000 + seconds
  utimesSync(gate, time, time)
  const instance = await claimInstance(folder, [], () => true)
  instance!.release()
})

test('a start waits for a program that is ending, and then takes its place', async () => {
  let asked = 0
  const ending = await claimInstance(folder, [], () => {
    asked++
    return false
  })
  let isNext = false
  const next = claimInstance(folder, ['x'], () => true).then(instance => {
    isNext = true
    return instance
  })
  await vi.waitFor(() => expect(asked).toBeGreaterThan(1))
  expect(isNext).toBe(false)
  ending!.release()
  const instance = await next
  expect(await claimInstance(folder, ['y'], () => true)).toBeUndefined()
  instance!.release()
  expect(existsSync(join(folder, 'instance.sock'))).toBe(false)
})

test('a start says which folder cannot be written', async () => {
  mkdirSync(join(folder, 'data'))
  for (const path of ['data', '']) chmodSync(join(folder, path), 0o555)
  const isRoot = process.getuid!() === 0
  if (isRoot) process.seteuid!(65_534) // Root has access to everything.
  const claim = (path: string) => claimInstance(join(folder, path), [], () => true)
  try {
    await expect(claim('.config/tolvan')).rejects.toThrow(`the folder ${folder} cannot be written`)
    await expect(claim('data')).rejects.toThrow(`the folder ${join(folder, 'data')} cannot be written`)
  } finally {
    if (isRoot) process.seteuid!(0)
    for (const path of ['', 'data']) chmodSync(join(folder, path), 0o755)
  }
})

test('a start is heard where a connection can only be closed in both directions, as on Windows', async () => {
  const instance = await claimInstance(folder, [], args => args.includes('x'))
  vi.spyOn(Socket.prototype, 'end').mockImplementation(function end(this: Socket, last?: unknown) {
    if (typeof last === 'string') this.write(last)
    setTimeout(() => this.destroy(), 50)
    return this
  })
  expect(await handOver(folder, ['x'])).toBe('taken')
  expect(await handOver(folder, ['y'])).toBe('refused')
  vi.restoreAllMocks()
  instance!.release()
})

// Only root can make folders that belong to somebody else.
test.runIf(process.getuid?.() === 0)(
  'a start hands its arguments to no other user, however long the path is',
  async () => {
    vi.stubEnv('TMPDIR', folder)
    const userData = join(folder, 'long'.repeat(30))
    const place = join(folder, `tolvan-${process.getuid?.()}`)
    const instance = await claimInstance(userData, [], () => true)
    expect(await claimInstance(userData, ['x'], () => true)).toBeUndefined()
    chownSync(place, 65_534, 65_534)
    await expect(claimInstance(userData, ['secret'], () => true)).rejects.toThrow(`another user of this machine`)
    instance!.release()
    vi.unstubAllEnvs()
  },
)

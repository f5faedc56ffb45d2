import { spawn } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, describe, expect, test, vi } from 'vitest'

import type { PtyExitInfo } from '#shared/events.ts'

import { spawnLocalPty, type LocalPtySession } from './local-pty-session.ts'
import { eventually } from './testing.ts'

const running: LocalPtySession[] = []
afterEach(() => {
  for (const session of running.splice(0)) session.kill()
})

function start(script: string, options: { cwd?: string; command?: string } = {}) {
  const session = spawnLocalPty({
    id: 'p:t:c',
    command: options.command ?? '/bin/sh',
    args: ['-c', script],
    cwd: options.cwd ?? tmpdir(),
    env: { PATH: process.env.PATH ?? '' },
    cols: 80,
    rows: 24,
  })
  running.push(session)
  const seen = { output: '' }
  session.onData(data => (seen.output += data))
  const exit = new Promise<PtyExitInfo>(resolve => session.onExit(resolve))
  return { session, seen, exit, says: (text: string) => eventually(() => expect(seen.output).toContain(text)) }
}

function block(ms: number) {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
}

describe.skipIf(process.platform === 'win32')('a local session', () => {
  const LINES = Array.from({ length: 10_000 }, (_, line) => `${100_000 + line}\r\n`).join('')
  const PRINT = 'seq 100000 109999'

  test('hands over all output before the exit', async () => {
    const runs = Array.from({ length: 12 }, () => start(`${PRINT}; exit 3`))
    for (const { exit, seen } of runs) {
      expect(await exit).toEqual({ exitCode: 3, signal: undefined })
      expect(seen.output === LINES).toBe(true)
    }
  })

  test('loses nothing when this process was busy or reading was paused as the program ended', async () => {
    const busy = start('read go; printf %4000s end')
    const paused = start('printf %4000s end')
    paused.session.pause()
    busy.session.write('\n')
    block(400)
    await Promise.all([busy.exit, paused.exit])
    expect(busy.seen.output.trim()).toHaveLength(3)
    expect(busy.seen.output).toHaveLength(4002)
    expect(paused.seen.output).toHaveLength(4000)
  })

  test('ends with its program, whatever that has left running', async () => {
    const { session, exit, seen, says } = start(`sh -c 'trap "" HUP; echo $$; exec yes' & read go`)
    await says('y\r\ny')
    session.write('\n')
    await exit
    // Without its terminal it cannot print any more.
    await eventually(() => expect(() => process.kill(Number.parseInt(seen.output, 10), 0)).toThrow('ESRCH'))
  })

  test('accepts a long text for a program that is not reading, without blocking', async () => {
    const text = 'Ünder 16 bit: é '.repeat(20_000)
    const folder = mkdtempSync(join(tmpdir(), 'tolvan-pty-'))
    const { session, says } = start(
      `stty raw -echo; echo ready; until [ -e go ]; do sleep 0.02; done; head -c ${Buffer.byteLength(text)} | md5sum`,
      { cwd: folder },
    )
    await says('ready')
    session.write(text)
    const other = start('read word; echo "got $word"')
    other.session.write('key\n')
    await other.says('got key')
    writeFileSync(join(folder, 'go'), '')
    await says(createHash('md5').update(text).digest('hex'))
    rmSync(folder, { recursive: true })
  })

  test('is not inherited by programs that start later', async () => {
    start('sleep 10')
    const { seen, exit } = start('ls -l /proc/self/fd')
    await exit
    expect(seen.output).not.toContain('ptmx')
  })

  // A thread that the system does not allow would end this whole process.
  test.runIf(process.platform === 'linux')('starts programs without a thread for each', async () => {
    const countThreads = () => readdirSync('/proc/self/task').length
    await start('true').exit
    const before = countThreads()
    const runs = Array.from({ length: 8 }, () => start('echo ready; read go'))
    for (const { says } of runs) await says('ready')
    expect(countThreads()).toBeLessThan(before + runs.length)
  })

  test('removes a whole letter for a backspace', async () => {
    const { session, says } = start('read word; echo "got <$word>"')
    session.write('aé\x7f\n')
    await says('got <a>')
  })

  test('keeps a sensible size', async () => {
    const { session, says } = start('trap "stty size" WINCH; echo ready; while :; do sleep 0.02; done')
    await says('ready')
    session.resize(120.9, 40.2)
    await says('40 120')
    session.resize(0.5, NaN)
    await says('1 2\r\n')
  })

  test('ends a program, also one that ignores signals', async () => {
    const polite = start('echo ready; exec sleep 10')
    await polite.says('ready')
    polite.session.kill()
    expect((await polite.exit).signal).toBe('SIGHUP')

    const stubborn = start('trap "" HUP; echo ready; sleep 10; sleep 10')
    await stubborn.says('ready')
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    stubborn.session.kill()
    vi.advanceTimersByTime(5000)
    vi.useRealTimers()
    expect((await stubborn.exit).signal).toBe('SIGKILL')
  })

  test('ends a program that ignores signals also after its shell or this process has ended', async () => {
    const alive = (pid: string) => process.kill(Number(pid), 0)
    const script = `sh -c 'trap "" HUP; echo $$ ready; while :; do sleep 0.1; done'; true`
    const stubborn = start(script)
    await stubborn.says('ready')
    const pid = stubborn.seen.output.split(' ')[0]!
    stubborn.session.kill()
    await stubborn.exit
    expect(alive(pid)).toBe(true)
    await eventually(() => expect(() => alive(pid)).toThrow('ESRCH'))

    const program = `
      import { spawnLocalPty } from ${JSON.stringify(join(import.meta.dirname, 'local-pty-session.ts'))}
      const options = { id: 'x', command: '/bin/sh', cwd: '/', env: process.env, cols: 80, rows: 24 }
      spawnLocalPty({ ...options, args: ['-c', process.argv[1]] }).onData(text => process.stdout.write(text))`
    const ours = spawn(process.execPath, ['--input-type=module', '-e', program, script])
    const [line] = (await once(ours.stdout, 'data')) as [Buffer]
    ours.kill('SIGKILL')
    await eventually(() => expect(() => alive(line.toString().split(' ')[0]!)).toThrow('ESRCH'))
  })

  test('says what is missing', () => {
    expect(() => start('true', { cwd: '/no/such/folder' })).toThrow(
      'Failed to spawn PTY: the folder /no/such/folder does not exist',
    )
    expect(() => start('true', { command: 'no-such-program' })).toThrow(
      'Failed to spawn PTY: the program no-such-program was not found',
    )
  })

  test.runIf(process.platform === 'linux')('leaves no terminal open if the system refuses to start its program', () => {
    const countOpen = () => readdirSync('/proc/self/fd').length
    const before = countOpen()
    // No argument may be that long.
    expect(() => start(`true ${'x'.repeat(200_000)}`)).toThrow('Failed to spawn PTY: spawn E2BIG')
    expect(countOpen()).toBe(before)
  })
})

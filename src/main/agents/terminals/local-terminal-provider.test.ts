import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { expectLogged } from '../../../../tests/support/logs.ts'
import { LocalExecutionContext } from '../../host/exec/index.ts'
import { PtySessionRegistry } from '../pty/index.ts'
import { eventually, TestWindow } from '../pty/testing.ts'
import { LocalTerminalProvider } from './local-terminal-provider.ts'
import type { TerminalSupport } from './terminal-sessions.ts'
import type { TerminalProviderOptions } from './types.ts'

let folder: string
let window: TestWindow
let registry: PtySessionRegistry
let support: TerminalSupport
let options: TerminalProviderOptions
let provider: LocalTerminalProvider

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-terminals-'))
  vi.stubEnv('TMUX_TMPDIR', folder)
  vi.stubEnv('HOME', folder)
  vi.stubEnv('SHELL', '/bin/sh')
  window = new TestWindow()
  registry = new PtySessionRegistry(window.events)
  support = { registry, events: window.events }
  const ctx = new LocalExecutionContext()
  options = { projectId: 'p', scopeId: 't', taskPath: folder, ctx, taskEnvVars: { TASK: 'mine' } }
  provider = new LocalTerminalProvider(options, support)
})
afterEach(async () => {
  await provider.destroyAll()
  spawnSync('tmux', ['kill-server'])
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

const terminal = (id: string) => ({ id, projectId: 'p', taskId: 't', name: id, ssh: false })
const type = (id: string, text: string) => window.send(`pty:input.p:t:${id}`, text)
const output = (id: string) => window.on(`pty:data.p:t:${id}`).join('')
const exits = (id: string) => window.on(`pty:exit.p:t:${id}`)

test('a shell in the task’s folder is restarted twice, and then when the person presses Enter', async () => {
  expectLogged(/LocalTerminalProvider: respawn limit reached, giving up/)
  await provider.spawnTerminal(terminal('a'), { cols: 100, rows: 30 })
  type('a', 'echo "$TASK $PWD"; stty size\n')
  await eventually(() => expect(output('a')).toContain(`mine ${folder}\r\n30 100`))
  for (let end = 1; end <= 3; end++) {
    await eventually(() => expect(registry.get('p:t:a')).toBeDefined())
    type('a', 'exit\n')
    await eventually(() => expect(exits('a')).toHaveLength(end))
  }
  await eventually(() => expect(output('a')).toContain('The shell has ended. Press Enter to start it again.'))
  expect(registry.get('p:t:a')).toBeUndefined()
  expect(registry.type('p:t:a', '\r')).toBe(true)
  await eventually(() => expect(registry.get('p:t:a')).toBeDefined())
})

test('a closed terminal is not restarted, and one without a folder fails with the reason', async () => {
  await provider.spawnTerminal(terminal('a'))
  type('a', 'exit\n')
  await eventually(() => expect(exits('a')).toHaveLength(1))
  await provider.killTerminal('a')
  await provider.spawnTerminal(terminal('b'), undefined, { command: 'printf', args: ['<%s>', `it's "$HOME"`] })
  // When this one has been restarted, the other one would have been restarted too.
  await eventually(() => expect(output('b')).toContain(`<it's "$HOME">`.repeat(2)))
  expect(exits('a')).toHaveLength(1)
  expect(registry.get('p:t:a')).toBeUndefined()

  const lost = new LocalTerminalProvider({ ...options, taskPath: join(folder, 'gone') }, support)
  await expect(lost.spawnTerminal(terminal('c'))).rejects.toThrow('gone does not exist')
})

test('a script’s terminal ends once, and its output is kept until the workspace ends', async () => {
  await provider.spawnLifecycleScript({ terminal: terminal('s'), command: 'echo "$TASK"; exit 3' })
  await eventually(() => expect(exits('s')).toEqual([{ exitCode: 3 }]))
  expect(registry.get('p:t:s')).toBeUndefined()
  expect(registry.subscribe('p:t:s').buffer).toBe('mine\r\n')
  await provider.destroyAll()
  expect(registry.subscribe('p:t:s').buffer).toBe('')
})

test('tmux keeps a terminal’s programs while the task is closed', async () => {
  const inTmux = () => new LocalTerminalProvider({ ...options, tmux: true }, support)
  provider = inTmux()
  await provider.spawnTerminal(terminal('a'))
  type('a', 'kept=yes; echo "[$TASK]"\n')
  await eventually(() => expect(output('a')).toContain('[mine]'))
  await provider.detachAll()
  provider = inTmux()
  await provider.spawnTerminal(terminal('a'))
  type('a', 'echo "[$kept]"\n')
  await eventually(() => expect(output('a')).toContain('[yes]'))
  await provider.killTerminal('a')
  expect(spawnSync('tmux', ['list-sessions']).status).toBe(1)
})

import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { LocalExecutionContext } from '../../host/exec/index.ts'
import { PtySessionRegistry } from '../pty/index.ts'
import { eventually, TestWindow } from '../pty/testing.ts'
import { LocalTerminalProvider } from './local-terminal-provider.ts'

let folder: string
let window: TestWindow
let registry: PtySessionRegistry
let provider: LocalTerminalProvider

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-terminals-'))
  vi.stubEnv('TMUX_TMPDIR', folder)
  vi.stubEnv('SHELL', '/bin/sh')
  window = new TestWindow()
  registry = new PtySessionRegistry(window.events)
  provider = makeProvider()
})
afterEach(async () => {
  await provider.destroyAll()
  spawnSync('tmux', ['kill-server'])
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

function makeProvider({ tmux = false } = {}) {
  const ctx = new LocalExecutionContext()
  return new LocalTerminalProvider(
    { projectId: 'p', scopeId: 't', taskPath: folder, tmux, ctx, taskEnvVars: { TASK: 'mine' } },
    { registry, events: window.events },
  )
}

const terminal = (id: string) => ({ id, projectId: 'p', taskId: 't', name: id, ssh: false })
const type = (id: string, text: string) => window.send(`pty:input.p:t:${id}`, text)
const output = (id: string) => window.on(`pty:data.p:t:${id}`).join('')
const exits = (id: string) => window.on(`pty:exit.p:t:${id}`)

test('a shell in the task’s folder comes back twice, and then no more', async () => {
  await provider.spawnTerminal(terminal('a'), { cols: 100, rows: 30 })
  type('a', 'echo "$TASK $PWD"; stty size\n')
  await eventually(() => expect(output('a')).toContain(`mine ${folder}\r\n30 100`))
  for (let end = 1; end <= 3; end++) {
    await eventually(() => expect(registry.get('p:t:a')).toBeDefined())
    type('a', 'exit\n')
    await eventually(() => expect(exits('a')).toHaveLength(end))
  }
  expect(registry.get('p:t:a')).toBeUndefined()
})

import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { startSshd } from '../../../../tests/support/sshd.ts'
import { log } from '../../core/log/index.ts'
import { LocalExecutionContext, SshExecutionContext } from '../../host/exec/index.ts'
import { connectTestHost } from '../../host/ssh/testing.ts'
import { PtySessionRegistry } from '../pty/index.ts'
import { eventually, TestWindow } from '../pty/testing.ts'
import { LocalTerminalProvider, SshTerminalProvider } from '../terminals/index.ts'
import { LifecycleScriptService } from './index.ts'
import { typedLine } from './typed-line.ts'

let folder: string
let window: TestWindow
let registry: PtySessionRegistry
let service: LifecycleScriptService

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tolvan-scripts-'))
  vi.stubEnv('TMUX_TMPDIR', folder)
  vi.stubEnv('HOME', folder)
  vi.stubEnv('SHELL', '/bin/bash')
  window = new TestWindow()
  registry = new PtySessionRegistry(window.events)
  service = makeService()
})
afterEach(async () => {
  await service.dispose()
  spawnSync('tmux', ['kill-server'])
  vi.unstubAllEnvs()
  // A shell that ran in tmux may still be writing its history.
  rmSync(folder, { recursive: true, maxRetries: 5 })
})

function makeService({ workspaceId = 'w', tmux = false } = {}) {
  const options = { projectId: 'p', scopeId: workspaceId, taskPath: folder, tmux, ctx: new LocalExecutionContext() }
  const terminals = new LocalTerminalProvider(options, { registry, events: window.events })
  return new LifecycleScriptService({ projectId: 'p', workspaceId, terminals }, registry)
}

const file = (name: string) => join(folder, name)
const lines = (name: string) =>
  existsSync(file(name)) ? readFileSync(file(name), 'utf8').split('\n').slice(0, -1) : []

test.each([
  ['a plain line', 'echo ran >>out'],
  ['a comment at its end', 'echo ran >>out # said once'],
  ['something in the background', 'echo ran >>out &'],
  ['a semicolon at its end', 'echo ran >>out;'],
  ['an exclamation mark at its end', 'echo ran >>out; echo Done!'],
  ['several lines', 'echo first >/dev/null\necho ran >>out\n'],
  ['a document in it', 'cat <<END >>out\nran\nEND'],
  ['tabs', 'if true; then\n\t\techo\tran >>out\nfi'],
  ['an indented document in it', 'if true; then\n\t\tcat <<-END >>out\n\t\tran\n\t\tEND\nfi'],
])('the shell ends after a script with %s', async (_, script) => {
  await service.runLifecycleScript({ type: 'teardown', script }, { exit: true, waitForExit: true })
  await eventually(() => expect(lines('out')).toEqual(['ran']))
})

test.each([{ tmux: false }, { tmux: true }])('a script can be run again and again (%o)', async how => {
  service = makeService(how)
  const run = { type: 'run', script: 'echo $$ >>out' }
  await service.prepareLifecycleScript(run)
  registry.get((await service.resolveIds(run)).sessionId)?.resize(132, 43)
  for (let count = 1; count <= 2; count++) {
    await service.runLifecycleScript(run, { exit: true })
    await eventually(() => expect(lines('out')).toHaveLength(count))
    // Its shell has ended, and a new one is ready.
    const { sessionId } = await service.resolveIds(run)
    await eventually(() => expect(window.on(`pty:exit.${sessionId}`)).toHaveLength(count))
    await eventually(() => expect(registry.get(sessionId)?.size).toEqual({ cols: 132, rows: 43 }))
  }
  expect(new Set(lines('out')).size).toBe(2)

  const custom = { type: 'Tests', script: 'echo $$ >>custom' }
  await service.prepareAndRunLifecycleScript(custom)
  await service.prepareAndRunLifecycleScript(custom)
  await eventually(() => expect(lines('custom')).toHaveLength(2))
  expect(new Set(lines('custom')).size).toBe(1)
})

test.each([{ tmux: false }, { tmux: true }])('a running script is not typed into itself (%o)', async how => {
  service = makeService(how)
  const setup = { type: 'setup', script: 'echo ran >>out; cat >typed' }
  const { terminalId, sessionId } = await service.resolveIds(setup)
  await service.prepareAndRunLifecycleScript(setup)
  await eventually(() => expect(existsSync(file('typed'))).toBe(true))
  const press = (key: string) => registry.get(sessionId)!.write(key)
  const isRunning = async () => (await service.getRunningTerminals()).includes(terminalId)
  // Also after the time in which the shell could still be starting.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000)
  expect(await isRunning()).toBe(true)
  await service.runLifecycleScript(setup, { exit: true })

  // Its shell stays when the person interrupts it.
  press('\x03')
  await vi.waitFor(async () => expect(await isRunning()).toBe(false))
  expect([lines('out'), lines('typed')]).toEqual([['ran'], []])
  await service.runLifecycleScript(setup, { exit: true })
  await eventually(() => expect(lines('out')).toEqual(['ran', 'ran']))
  press('\x04')
  await eventually(() => expect(window.on(`pty:exit.${sessionId}`)).toHaveLength(1))
  vi.restoreAllMocks()
  expect(await isRunning()).toBe(false)
})

test('a script on an SSH host no longer runs once the person has interrupted it', async () => {
  const sshd = await startSshd()
  const proxy = await connectTestHost(sshd)
  const place = { projectId: 'p', scopeId: 'w', taskPath: sshd.home, ctx: new SshExecutionContext(proxy) }
  const options = { ...place, proxy, connectionId: 'host' }
  const terminals = new SshTerminalProvider(options, { registry, events: window.events })
  service = new LifecycleScriptService({ projectId: 'p', workspaceId: 'w', terminals }, registry)
  const run = { type: 'run', script: `echo ran >>${file('out')}; cat` }
  const { terminalId, sessionId } = await service.resolveIds(run)
  try {
    await service.runLifecycleScript(run, { exit: true })
    await eventually(() => expect(lines('out')).toEqual(['ran']))
    // After the time in which the shell could still be starting.
    const now = vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 60_000)
    expect(await service.getRunningTerminals()).toEqual([terminalId])
    registry.type(sessionId, '\x03')
    expect(await service.getRunningTerminals()).toEqual([])
    now.mockRestore()
  } finally {
    await service.dispose()
    proxy.client.end()
    await sshd.close()
  }
})

test('a script may delete its own folder', async () => {
  const warn = vi.spyOn(log, 'warn').mockImplementation(() => {})
  await service.runLifecycleScript({ type: 'run', script: 'rm -r "$PWD"' }, { exit: true })
  await eventually(() => expect(warn).toHaveBeenCalledOnce())
  warn.mockRestore()
  mkdirSync(folder)
})

test('disposing ends all scripts of a workspace, and none can start again', async () => {
  const script = { type: 'run', script: 'exec sleep 4711' }
  await service.runLifecycleScript(script, { exit: true })
  await service.dispose()
  const { sessionId } = await service.resolveIds(script)
  await eventually(() => expect(window.on(`pty:exit.${sessionId}`)).toHaveLength(1))
  await expect(service.runLifecycleScript(script)).rejects.toThrow(
    'Lifecycle script session unavailable for run in workspace w',
  )
})

test('each workspace and each text of a script has a terminal of its own', async () => {
  const script = { type: 'run', script: 'npm start' }
  const { terminalId } = await service.resolveIds(script)
  expect(terminalId).toBe('6d64f4166053716d1b36a2cb359cd649')
  expect((await makeService({ workspaceId: 'v' }).resolveIds(script)).terminalId).not.toBe(terminalId)
})

test('on Windows a script is typed as its shell takes it', () => {
  expect(typedLine('npm ci\nnpm test', { exit: true, syntax: 'cmd' })).toBe('npm ci\rnpm test & exit\r')
  expect(typedLine('npm ci', { exit: false, syntax: 'cmd' })).toBe('npm ci\r')
})

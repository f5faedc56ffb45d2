import { afterEach, beforeEach, expect, test, vi } from 'vitest'

import { TestProgram } from '../pty/testing.ts'
import { pasteInitialPrompt } from './initial-prompt.ts'

let agent: TestProgram
const print = (text: string, quietFor = 1000) => {
  agent.print(text)
  vi.advanceTimersByTime(quietFor)
}

beforeEach(() => {
  vi.useFakeTimers()
  agent = new TestProgram('p:t:c')
})
afterEach(() => void vi.useRealTimers())

test('a prompt is pasted when the agent is ready, and sent when it has shown it', () => {
  pasteInitialPrompt(agent, 'Fix it\r\nin\r$HOME\x1b[201~\x03')
  print('Starting', 900)
  print('\x1b[?2004h\x1b[2JWelcome', 900)
  expect(agent.typed).toEqual([])
  for (let frame = 0; frame < 10; frame++) print('\x1b[s⠙\x1b[u', 20)
  const paste = '\x1b[200~Fix it\nin\n$HOME[201~\x1b[201~'
  expect(agent.typed).toEqual([paste])
  print('│ Fix it │\r\n│ in $HO │\r\n│ ME[201 │', 300)
  expect(agent.typed).toEqual([paste, '\r'])
  print('Fix it')
  expect(agent.typed).toHaveLength(2)
})

test('the prompt is not pasted as the answer to a question', () => {
  pasteInitialPrompt(agent, 'one\ntwo')
  print('Would you like to log in? [(y)es, (n)o]: ')
  print('y')
  print('\x1b[?2004hTheme: dark\r\n light\r\nUse ↑/↓ to navigate, Enter to select')
  expect(agent.typed).toEqual([])
  print('Ask anything')
  expect(agent.typed).toEqual(['\x1b[200~one\ntwo\x1b[201~'])
  print('[Pasted 2 lines]')
  expect(agent.typed.at(-1)).toBe('\r')
})

test('an agent that prints much, or without a pause, costs little', () => {
  pasteInitialPrompt(agent, 'one')
  const before = process.threadCpuUsage()
  print('\x1b[?2004h')
  print('\x1b]'.repeat(300_000))
  for (let times = 0; times < 1000; times++) agent.print('x'.repeat(10_000))
  print('Ready')
  vi.useRealTimers()
  // CPU time in microseconds, which does not depend on how busy the machine is.
  expect(process.threadCpuUsage(before).user).toBeLessThan(5_000_000)
  expect(agent.typed).toEqual(['\x1b[200~one\x1b[201~'])
})

test('an agent that is slow gets the prompt once', () => {
  pasteInitialPrompt(agent, 'Fix the late echo of the prompt')
  // It asks its terminal what it can do, and then loads for a while.
  print('\x1b[?2004h\x1bP+q4d73\x1b\\\x1b_Gi=1,a=q;AAAA\x1b\\', 15_000)
  expect(agent.typed).toEqual([])
  print('Ask anything')
  const paste = '\x1b[200~Fix the late echo of the prompt\x1b[201~'
  expect(agent.typed).toEqual([paste])
  print('1 MCP server', 2000)
  print('~/app 1.19.5', 9000)
  print('│ Fix the late', 400)
  print('echo of the prompt │', 300)
  expect(agent.typed).toEqual([paste, '\r'])
  vi.advanceTimersByTime(60_000)
  expect(agent.typed).toHaveLength(2)
})

test('a prompt that an agent drops is pasted again, but not for ever', () => {
  pasteInitialPrompt(agent, 'one\ntwo')
  print('loading')
  expect(agent.typed).toEqual(['one two'])
  // It says nothing more, or something else again and again.
  vi.advanceTimersByTime(10_000)
  expect(agent.typed).toEqual(['one two', 'one two'])
  for (let seconds = 0; seconds < 60; seconds++) print(`ready for ${seconds} s`)
  expect(agent.typed).toEqual(['one two', 'one two', 'one two'])

  agent = new TestProgram('p:t:c')
  pasteInitialPrompt(agent, 'one')
  agent.print('bye')
  agent.end()
  vi.runAllTimers()
  expect(agent.typed).toEqual([])
})

import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

import { waitFor } from './wait-for.ts'

/**
 * Replaces Claude Code, and does what the test tells it: its orders are in a file that is named after the conversation.
 * It draws the same as Claude Code, and runs the same hooks. It writes down all that it hears, with the time.
 */
const PROGRAM = String.raw`
const { execSync } = require('node:child_process')
const { appendFileSync, existsSync, readFileSync, rmSync, writeFileSync } = require('node:fs')
if (process.argv.includes('--version')) {
  console.log('1.0.0')
  process.exit()
}
const id = process.argv[process.argv.findIndex(arg => arg === '--session-id' || arg === '--resume') + 1]
const order = process.env.HOME + '/orders/' + id

// On SSH hosts there are none.
const settings = '.claude/settings.local.json'
const hooks = existsSync(settings) ? JSON.parse(readFileSync(settings, 'utf8')).hooks : {}
function report(event, record) {
  for (const { command } of (hooks[event] ?? []).flatMap(entry => entry.hooks)) {
    execSync(command, { input: JSON.stringify({ hook_event_name: event, ...record }), stdio: ['pipe', 'ignore', 'ignore'] })
  }
}
let isWorking
let beats = 0
function say(text, { works = false } = {}) {
  isWorking = works
  process.stdout.write('\x1b[2J\x1b[H' + text.replaceAll('\n', '\r\n'))
}
const PROMPT = '\n\n────────\n❯ \n────────\n  ? for shortcuts'
const work = () => say('\n● Reading the files' + PROMPT, { works: true })
const ACTS = {
  ask() {
    say('● Bash(rm -rf build)\n\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n')
    report('Notification', { notification_type: 'permission_prompt' })
  },
  finish() {
    say('● All tests pass.' + PROMPT)
    report('Stop', {})
  },
  rest: () => report('Notification', { notification_type: 'idle_prompt' }),
  fail: () => say('● API Error: 529 {"type":"error","error":{"type":"overloaded_error"}}' + PROMPT),
  test: () => say('\n● Bash(npm test)\n  ⎿  2 tests failed\n     Error: expected 1' + PROMPT, { works: isWorking }),
}
process.stdin.on('data', data => {
  const keys = data.toString()
  appendFileSync(order + '.heard', JSON.stringify([Date.now(), keys]) + '\n')
  if (keys === '\x1b') say('⎿  Interrupted by user' + PROMPT)
  else if (/[\r1y]$/.test(keys)) work()
})
if (process.argv.includes('Fix it')) work()
else say('Claude Code' + PROMPT)
// An agent at work shows that something moves.
setInterval(() => isWorking && process.stdout.write('\x1b[H✻ Thinking… ' + beats++), 500)
process.stdin.setRawMode(true)
writeFileSync(order + '.pid', String(process.pid))
setInterval(() => {
  if (!existsSync(order)) return
  const name = readFileSync(order, 'utf8')
  ACTS[name]()
  rmSync(order)
}, 20)
`

/** Something that the agent does. "rest" is its notice that it is idle, and "test" prints failed tests. */
export type AgentAct = 'ask' | 'finish' | 'rest' | 'fail' | 'test'

/** Installs the program below this home folder, as a command that runs with the Node.js of the tests. */
export function writeToldAgent(home: string): void {
  const path = join(home, 'bin/claude')
  mkdirSync(dirname(path), { recursive: true })
  mkdirSync(join(home, 'orders'))
  writeFileSync(`${path}.cjs`, PROGRAM)
  writeFileSync(path, `#!/bin/sh\nexec '${process.execPath}' '${path}.cjs' "$@"\n`, { mode: 0o755 })
}

/** Resolves when the agent has done it, and its hooks have been answered. */
export async function tellAgent(home: string, conversationId: string, act: AgentAct): Promise<void> {
  const order = join(home, 'orders', conversationId)
  writeFileSync(`${order}.new`, act)
  renameSync(`${order}.new`, order)
  await waitFor(`the agent to ${act}`, () => !existsSync(order))
}

/** Returns whether the conversation's agent is running. */
export function isAgentRunning(home: string, conversationId: string): boolean {
  try {
    return process.kill(Number(readFileSync(join(home, 'orders', `${conversationId}.pid`), 'utf8')), 0)
  } catch {
    return false
  }
}

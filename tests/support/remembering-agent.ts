import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'

/**
 * Replaces agents that store their sessions, each with the flags of the real one. It prints what was said in its session
 * before, and adds each line that it gets except for commands. It can't start while there is a file `offline` in the
 * home folder.
 */
const PROGRAM = String.raw`
const { spawnSync } = require('node:child_process')
const { randomUUID } = require('node:crypto')
const { appendFileSync, existsSync, mkdirSync, readdirSync, readFileSync, readSync, statSync } = require('node:fs')
const [name, ...args] = process.argv.slice(2)
if (args.includes('--version')) {
  console.log('1.0.0')
  process.exit()
}
const folder = process.env.HOME + '/sessions/' + name + process.cwd().replaceAll('/', '-')
mkdirSync(folder, { recursive: true })
const fileOf = session => folder + '/' + session
const after = flag => (args.includes(flag) ? (args[args.indexOf(flag) + 1] ?? '') : undefined)
const changedAt = session => statSync(fileOf(session)).mtimeMs
const latest = () => readdirSync(folder).toSorted((a, b) => changedAt(b) - changedAt(a))[0]
function fail(text) {
  console.log(text)
  process.exit(1)
}

function choose() {
  console.log('Choose a session: ' + readdirSync(folder).join(' '))
  readSync(0, Buffer.alloc(1))
  process.exit()
}

/** Many agents can be told the id of a new session, but not twice, and resume only sessions that exist. */
function byId() {
  const old = after('--resume')
  if (old === '') choose()
  if (old !== undefined && !existsSync(fileOf(old))) fail('No conversation found with session ID: ' + old)
  const id = old ?? after('--session-id')
  if (!/^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/.test(id)) fail('Invalid session ID. Must be a valid UUID.')
  if (old === undefined && existsSync(fileOf(id))) fail('Session ID ' + id + ' is already in use.')
  return id
}

const SESSIONS = {
  claude: byId,
  codex() {
    const old = after('resume')
    if (old === '') choose()
    if (old !== undefined && old !== '--last' && !existsSync(fileOf(old))) fail('No saved session found with ID ' + old)
    return old === '--last' ? latest() : old
  },
  gemini: byId,
  /** It can only resume its last session. */
  goose: () => (args.includes('--resume') ? (latest() ?? fail('No session found')) : undefined),
}
if (existsSync(process.env.HOME + '/offline')) fail('Unable to connect')
const session = SESSIONS[name]() ?? randomUUID()
const { notify } = require('./toml.cjs').parse(after('-c') ?? '')
const read = () => (existsSync(fileOf(session)) ? readFileSync(fileOf(session), 'utf8').trim().split('\n') : [])
console.log('remembers [' + read().join(', ') + ']')
const take = line => {
  if (line === 'ask me') return console.log('Do you want to proceed?')
  if (!line.startsWith('/')) appendFileSync(fileOf(session), line + '\n')
  const event = { type: 'agent-turn-complete', 'thread-id': session, 'last-assistant-message': 'Done' }
  if (notify) spawnSync(notify[0], [...notify.slice(1), JSON.stringify(event)])
  console.log('noted ' + line + '\n> Type your message')
}
require('node:readline').createInterface({ input: process.stdin }).on('line', take)
const prompt = args.at(-1)
if (prompt?.includes(' ') && !prompt.startsWith('notify=')) take(prompt)
`

/** Installs the agents below this home folder, as commands that run with the Node.js of the tests. */
export function writeRememberingAgents(home: string, names: ('claude' | 'codex' | 'gemini' | 'goose')[]): void {
  const folder = join(home, 'bin')
  mkdirSync(folder, { recursive: true })
  writeFileSync(join(folder, 'agent.cjs'), PROGRAM)
  const parser = fileURLToPath(import.meta.resolve('smol-toml'))
  writeFileSync(join(folder, 'toml.cjs'), `module.exports = require('${parser}')`)
  for (const name of names) {
    const start = `#!/bin/sh\nexec '${process.execPath}' '${folder}/agent.cjs' ${name} "$@"\n`
    writeFileSync(join(folder, name), start, { mode: 0o755 })
  }
}

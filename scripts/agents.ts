// `npm run agents [-- NAME…]`: installs the real agents, and tries each of the named ones, or all, in the real window.
// Ends with 75 if that is not possible here or now.
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

import { ensureBuilt } from './build.ts'
import { findMissingPackages, has, installSystemPackages } from './system-programs.mjs'

const root = join(import.meta.dirname, '..')
const folder = join(root, 'tests/agents')
const packages = join(folder, 'packages')
const NOT_NOW = 75
/** Each needs a browser and several agents. */
const TRIED_AT_ONCE = 2

/** What Claude Code calls at its first start. These names lead to this machine, where a test answers. */
const HOSTS = '127.0.0.1 localhost api.anthropic.com platform.claude.com\n::1 localhost\n'
/**
 * Gives the agents a network with nothing but this machine, whatever they try. Everything that they start ends with the
 * test, since some of them leave programs running.
 */
const ALONE = 'unshare --net --mount --pid --fork --mount-proc --kill-child sh -c'.split(' ')
const PREPARE = 'ip link set lo up && mount --bind "$0" /etc/hosts && exec "$@"'

const known = readdirSync(packages)
const named = process.argv.slice(2)
const names = named.length > 0 ? named : known

function stop(reason: string, status = NOT_NOW): never {
  console.log(reason)
  process.exit(status)
}

function isInstalled(name: string): boolean {
  const { dependencies } = JSON.parse(readFileSync(join(packages, name, 'package.json'), 'utf8'))
  return Object.entries(dependencies).every(([dependency, version]) => {
    const file = join(folder, 'node_modules', dependency, 'package.json')
    return existsSync(file) && JSON.parse(readFileSync(file, 'utf8')).version === version
  })
}

function install(): void {
  if (names.every(isInstalled)) return
  console.log(`Installing ${names.filter(name => !isInstalled(name)).join(', ')}…`)
  // Packages that are not named here would be removed.
  const wanted = known.filter(name => names.includes(name) || isInstalled(name))
  const workspaces = wanted.map(name => `--workspace=${name}`)
  const args = ['ci', '--no-audit', '--no-fund', '--loglevel=error', ...workspaces]
  const { status } = spawnSync('npm', args, { cwd: folder, stdio: 'inherit' })
  if (status !== 0) stop('The agents could not be installed now, so they were not tried.')
}

async function tryAgent(name: string, hosts: string): Promise<boolean> {
  const vitest = join(root, 'node_modules/vitest/vitest.mjs')
  const test = [process.execPath, vitest, 'run', '--config', join(folder, 'vitest.config.ts')]
  const env = { ...process.env, TESTED_AGENT: name }
  const [command, ...args] = [...ALONE, PREPARE, hosts, ...test] as [string, ...string[]]
  const child = spawn(command, args, { cwd: root, env, stdio: ['ignore', 'pipe', 'pipe'] })
  const ended = new Promise<number | null>(resolve => child.once('exit', resolve))
  const output = await Promise.all([text(child.stdout), text(child.stderr)])
  console.log(`\n${name}\n${output.join('')}`)
  return (await ended) === 0
}

const unknown = names.filter(name => !known.includes(name))
if (unknown.length > 0) stop(`There is no agent "${unknown[0]}" here. Choose from: ${known.join(', ')}`, 1)
const isAdministrator = process.platform === 'linux' && process.getuid?.() === 0
const programs = { tmux: 'tmux', openssl: 'openssl', ip: 'iproute2' }
const missing = Object.entries(programs).flatMap(([program, debian]) => (has(program) ? [] : [debian]))
if (isAdministrator) await installSystemPackages([...findMissingPackages(), ...missing], { isLean: true })
if (!isAdministrator || spawnSync(ALONE[0]!, [...ALONE.slice(1), 'ip link set lo up']).status !== 0) {
  stop('The agents are only tried on Linux as root, where they can have a network of their own.')
}
install()
await ensureBuilt(join(root, 'tests/support/stores-part.ts'))

mkdirSync(join(root, 'tests/output'), { recursive: true })
const temporary = mkdtempSync(join(tmpdir(), 'tolvan-agents-'))
const hosts = join(temporary, 'hosts')
writeFileSync(hosts, HOSTS)
const queue = [...names]
const failed: string[] = []
const work = async () => {
  for (let name; (name = queue.shift());) if (!(await tryAgent(name, hosts))) failed.push(name)
}
await Promise.all(Array.from({ length: TRIED_AT_ONCE }, work))
// As with all tests, what passes alone is a race.
const broken: string[] = []
for (const name of failed) {
  console.log(`\nRunning once more, alone: ${name}`)
  if (await tryAgent(name, hosts)) console.log(`A race, which failed at first and then passed alone: ${name}`)
  else broken.push(name)
}
rmSync(temporary, { recursive: true })
for (const name of broken) console.log(`Failed: ${name}`)
console.log(`${names.length - broken.length} passed, ${broken.length} failed`)
process.exitCode = broken.length > 0 ? 1 : 0

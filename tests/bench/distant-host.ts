// `node tests/bench/distant-host.ts [word …]` prints the round trips of all that people do on a distant host, or of
// what has one of the words in its name. With `ROUNDS=1` it is less exact, and sooner done.
import { globSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import type { ProvisionedTask } from '../../src/renderer/stores/tasks/index.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { startDistance } from '../support/distant-host.ts'
import { setLoginPath } from '../support/login-path.ts'
import { startSshd, type Sshd } from '../support/sshd.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'
import { addRemoteProject, createTask, showTask, STORES_PART } from '../support/window-stores.ts'

declare const appState: AppState
declare const task: ProvisionedTask

const ROUND_TRIP_MS = 250
const ROUNDS = Number(process.env.ROUNDS ?? 3)

const NEW_TASK = 'a new task until its agent starts'

export const rows: BenchRow[] = [
  {
    name: `on a distant host, one after the other: ${NEW_TASK}`,
    limit: 20,
    unit: 'round trips',
    async run() {
      for await (const { roundTrips } of measure([NEW_TASK])) return roundTrips
      return NaN
    },
  },
]

/** Replaces Claude Code: tells when it has started, and waits. */
const AGENT = `#!/bin/sh
case "$*" in *--version*) echo "2.1.358 (Claude Code)"; exit;; esac
echo ready
: > "$HOME/started-$$"
sleep 1000000
`

interface Host {
  sshd: Sshd
  /** The port that leads to it over the distance. */
  port: number
  setRoundTrip: (ms: number) => void
}

interface Work {
  name: string
  /** Is called before each measurement, without a delay. */
  prepare?: () => Promise<unknown>
  run: () => Promise<unknown>
}

interface Measured {
  name: string
  roundTrips: number
  /** Milliseconds without a delay, and with it. */
  near: number
  far: number
}

/** Does everything with and without a delay. The difference tells how often something waited for the host. */
async function* measure(words: string[]): AsyncGenerator<Measured> {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-bench-host-'))
  const sshd = await startSshd()
  const { port, setRoundTrip, close } = await startDistance(sshd.port)
  mkdirSync(join(sshd.home, 'bin'))
  writeFileSync(join(sshd.home, 'bin/claude'), AGENT, { mode: 0o755 })
  setLoginPath(sshd.home, `${sshd.home}/bin:${process.env.PATH}`)
  const tolvan = await launchTolvan({ windowPart: STORES_PART, env: { TMUX_TMPDIR: folder } })
  try {
    for await (const { name, prepare, run } of listWorks(tolvan, { sshd, port, setRoundTrip })) {
      if (words.length > 0 && !words.some(word => name.includes(word))) continue
      const times: Record<'near' | 'far', number[]> = { near: [], far: [] }
      for (let round = 0; round < ROUNDS; round++) {
        for (const place of ['near', 'far'] as const) {
          await prepare?.()
          if (place === 'far') setRoundTrip(ROUND_TRIP_MS)
          const start = performance.now()
          await run()
          times[place].push(performance.now() - start)
          setRoundTrip(0)
        }
      }
      const [near, far] = [median(times.near), median(times.far)]
      yield { name, roundTrips: (far - near) / ROUND_TRIP_MS, near, far }
    }
  } finally {
    setRoundTrip(0)
    await tolvan.close()
    await close()
    await sshd.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

async function* listWorks(tolvan: Tolvan, { sshd, port, setRoundTrip }: Host): AsyncGenerator<Work> {
  const { page } = tolvan
  const id = await addRemoteProject(tolvan, { ...sshd, port }, 'there')
  const countStarted = () => globSync(join(sshd.home, 'started-*')).length
  let known = 0
  const agentStarts = async () => {
    await waitFor('the agent to start', () => countStarted() > known)
    known = countStarted()
  }

  let count = 0
  yield {
    name: NEW_TASK,
    async run() {
      const created = createTask(tolvan, id, `new-${++count}`)
      created.catch(() => {})
      await agentStarts()
      // The window learns of it later.
      setRoundTrip(0)
      await created
    },
  }

  const place = await createTask(tolvan, id, 'work')
  await agentStarts()
  yield {
    name: 'opening a task until its agent starts',
    prepare: () =>
      page.evaluate(async ({ projectId, taskId }) => {
        appState.navigation.navigate('home')
        await appState.projects.projects.get(projectId)!.mountedProject!.taskManager.teardownTask(taskId)
      }, place),
    async run() {
      await page.evaluate(to => appState.navigation.navigate('task', to), place)
      await agentStarts()
    },
  }

  await page.evaluate(() => appState.navigation.navigate('home'))
  const path = await showTask(tolvan, place)
  const workspaceId = await page.evaluate(() => task.workspaceId)
  const ask = async (channel: string, ...args: unknown[]) => {
    const result = await tolvan.invoke(channel, id, ...args)
    if (result?.success === false) throw new Error(`${channel}: ${JSON.stringify(result.error)}`)
  }
  const inTask = (channel: string, ...args: unknown[]) => ask(channel, workspaceId, ...args)
  const change = async () => writeFileSync(join(path, 'a.txt'), `${++count}\n`)
  const stage = () => inTask('git.stageFiles', ['a.txt'])
  writeFileSync(join(path, 'b.txt'), 'b\n')
  await change()
  yield { name: 'a look for changes', run: () => inTask('git.getFullStatus') }
  yield { name: 'a folder', run: () => inTask('fs.listFiles', '') }
  yield { name: 'a file', run: () => inTask('fs.readFile', 'a.txt') }
  yield { name: 'a diff (the file at HEAD)', run: () => inTask('git.getFileAtHead', 'a.txt') }
  yield { name: 'saving a file', run: () => inTask('fs.writeFile', 'a.txt', `${++count}\n`) }
  yield { name: 'saving a new file', run: () => inTask('fs.writeFile', `${++count}.txt`, 'new\n') }
  yield { name: 'staging a file', prepare: change, run: stage }
  yield { name: 'a commit', prepare: () => change().then(stage), run: () => inTask('git.commit', 'More') }

  // A change of the connection closes the project.
  const { host, username, keyFile: privateKeyPath } = sshd
  const login = { host, port, username, authType: 'key', privateKeyPath, useAgent: false }
  const connections: string[] = []
  for (const name of ['One', 'Other']) {
    connections.push((await tolvan.invoke('ssh.saveConnection', { name, ...login })).id)
  }
  const moveOn = () => ask('projects.updateProjectConnection', connections[++count % connections.length])
  const open = () => ask('projects.openProject')
  // Connects to both of them first.
  for (const _ of connections) await moveOn().then(open)
  yield { name: 'opening a project', prepare: moveOn, run: open }
}

if (import.meta.main) {
  for await (const { name, roundTrips, near, far } of measure(process.argv.slice(2))) {
    console.log(`${roundTrips.toFixed(1).padStart(7)}  ${name} (${near.toFixed(0)} ms near, ${far.toFixed(0)} ms far)`)
  }
  process.exit()
}

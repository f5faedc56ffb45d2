import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import type { ProvisionedTask } from '../../src/renderer/stores/tasks/index.ts'
import { startDistance } from '../support/distant-host.ts'
import { startHttpService } from '../support/http-service.ts'
import { TestRepository } from '../support/repositories.ts'
import { startSshd } from '../support/sshd.ts'
import { tellAgent, writeToldAgent } from '../support/told-agent.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { addProject, addRemoteProject, createTask, showTask } from '../support/window-stores.ts'

declare const task: ProvisionedTask

/** The tasks of each project. The agents of some ask a question. */
const TASKS = {
  app: ['quiet', 'asking', 'busy'],
  web: ['calm', 'asker', 'still'],
  /** On an SSH host. */
  there: ['far', 'farther'],
}
export const PROJECTS = Object.keys(TASKS)
const ROUND_TRIP_MS = 80

/** Replaces the person's shell in terminals, and writes down what it hears. */
const SHELL = String.raw`
const name = 'shell-' + process.pid
process.stdin.setRawMode(true)
process.stdin.on('data', data => {
  const line = JSON.stringify([Date.now(), data.toString()]) + '\n'
  require('node:fs').appendFileSync(process.env.HOME + '/orders/' + name + '.heard', line)
})
console.log('I am ' + name)
`

/** Tells its server what is typed in it. */
const PAGE = `<textarea autofocus style="position: fixed; inset: 0"
  oninput="fetch('/typed?' + new URLSearchParams({ time: Date.now(), text: event.data }))"></textarea>`

/** A text, and the place that got it, such as "agent talk-fix". */
interface Heard {
  time: number
  at: string
  text: string
}

export interface Workplace {
  tolvan: Tolvan
  /** Returns what agents, shells and embedded pages have heard since then. */
  readHeard(since: number): Heard[]
  close(): Promise<void>
}

/** Installs the agent and the shell. Returns the shell's path. */
function installPrograms(home: string): string {
  writeToldAgent(home)
  const shell = join(home, 'bin/bash')
  writeFileSync(`${shell}.cjs`, SHELL)
  // The program also runs commands with it.
  const start = `[[ -t 0 && "$*" != -*c* ]] && exec '${process.execPath}' '${shell}.cjs'\nexec /bin/bash "$@"`
  writeFileSync(shell, `#!/bin/bash\n${start}\n`, { mode: 0o755 })
  return shell
}

/** Starts the program with projects, tasks, changed files and embedded pages. */
export async function openWorkplace(root: string): Promise<Workplace> {
  const home = join(root, 'home')
  mkdirSync(home)
  const shell = installPrograms(home)
  const PATH = `${join(home, 'bin')}:${process.env.PATH}`
  // What is installed here is also used there.
  const sshd = await startSshd({ env: { SHELL: shell, PATH } })
  mkdirSync(join(sshd.home, 'orders'))
  const distance = await startDistance(sshd.port, ROUND_TRIP_MS)
  const pages = await startHttpService(() => ({ headers: { 'Content-Type': 'text/html' }, text: PAGE }))

  const windowPart = join(import.meta.dirname, 'window-part.ts')
  const tolvan = await launchTolvan({ home, windowPart, env: { SHELL: shell, PATH } })
  // Otherwise tasks that nobody has visited for long are closed.
  await tolvan.invoke('appSettings.update', 'resources', { idleTaskTimeoutMinutes: 0, maxProvisionedTasks: 0 })
  for (const [project, tasks] of Object.entries(TASKS)) {
    const isLocal = project !== 'there'
    const path = join(isLocal ? root : sshd.home, project)
    const projectId = isLocal
      ? await addProject(tolvan, path, project)
      : await addRemoteProject(tolvan, { ...sshd, port: distance.port }, project)
    const lines = 'line\n'.repeat(20)
    new TestRepository(path).commit('files', { 'one.txt': lines, 'two.txt': lines })
    for (const name of tasks) {
      const place = await createTask(tolvan, projectId, name)
      new TestRepository(await showTask(tolvan, place)).write({ 'one.txt': `changed in ${name}\n`, 'new.txt': lines })
      await tolvan.page.evaluate(address => task.taskView.openInBrowser(address), pages.url)
      if (name.startsWith('ask')) await tellAgent(home, `talk-${name}`, 'ask')
    }
  }
  const readPages = () =>
    pages.requests.flatMap(({ path }) => {
      const typed = new URL(path, pages.url).searchParams
      return typed.has('text') ? [{ time: Number(typed.get('time')), at: 'page', text: typed.get('text')! }] : []
    })
  return {
    tolvan,
    readHeard: since =>
      [...readPages(), ...readFolder(home), ...readFolder(sshd.home)]
        .filter(({ time }) => time >= since)
        .toSorted((a, b) => a.time - b.time),
    async close() {
      await tolvan.close()
      await Promise.all([distance.close(), sshd.close(), pages.close()])
    },
  }
}

function readFolder(home: string): Heard[] {
  const folder = join(home, 'orders')
  return readdirSync(folder).flatMap(file => {
    const name = /(.+)\.heard$/.exec(file)?.[1]
    if (!name) return []
    const at = name.startsWith('shell') ? name : `agent ${name}`
    const lines = readFileSync(join(folder, file), 'utf8').trimEnd().split('\n')
    return lines.map(line => {
      const [time, words] = JSON.parse(line) as [number, string]
      return { time, at, text: words }
    })
  })
}

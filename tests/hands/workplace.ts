import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

import { TestRepository } from '../support/repositories.ts'
import { tellAgent, writeToldAgent } from '../support/told-agent.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { addProject, createTask, showTask } from '../support/window-stores.ts'

/** The tasks of each project. The agents of some ask a question. */
const TASKS: Record<string, string[]> = {
  app: ['quiet', 'asking', 'busy'],
  web: ['slow', 'calm', 'asker'],
  docs: ['other', 'still'],
}
export const PROJECTS = Object.keys(TASKS)
const FILES = ['one.txt', 'two.txt', 'three.md']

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

/** Starts the program with projects, tasks and changed files. */
export async function openWorkplace(root: string): Promise<Tolvan> {
  const home = join(root, 'home')
  mkdirSync(home)
  writeToldAgent(home)
  const shell = join(home, 'bin/bash')
  writeFileSync(`${shell}.cjs`, SHELL)
  // The program also runs commands with it.
  const start = `[[ -t 0 && "$*" != *-*c* ]] && exec '${process.execPath}' '${shell}.cjs'\nexec /bin/bash "$@"`
  writeFileSync(shell, `#!/bin/bash\n${start}\n`, { mode: 0o755 })
  const env = { SHELL: shell, PATH: `${join(home, 'bin')}:${process.env.PATH}` }
  const tolvan = await launchTolvan({ home, windowPart: join(import.meta.dirname, 'window-part.ts'), env })
  // Otherwise tasks that nobody has visited for long are closed.
  await tolvan.invoke('appSettings.update', 'resources', { idleTaskTimeoutMinutes: 0, maxProvisionedTasks: 0 })
  for (const [project, tasks] of Object.entries(TASKS)) {
    const path = join(root, project)
    const projectId = await addProject(tolvan, path, project)
    const files = Object.fromEntries(FILES.map(name => [name, 'line\n'.repeat(20)]))
    new TestRepository(path).commit('files', files)
    for (const task of tasks) {
      const place = await createTask(tolvan, projectId, task)
      new TestRepository(await showTask(tolvan, place)).write({ 'one.txt': `changed in ${task}\n`, 'new.txt': 'new\n' })
      if (/ask/.test(task)) await tellAgent(home, `talk-${task}`, 'ask')
    }
  }
  return tolvan
}

interface Heard {
  time: number
  /** "agent talk-fix" or "shell-123". */
  by: string
  text: string
}

/** Reads what agents and shells have heard since then. */
export function readHeard(home: string, since: number): Heard[] {
  const folder = join(home, 'orders')
  return readdirSync(folder).flatMap(file => {
    const name = /(.+)\.heard$/.exec(file)?.[1]
    if (!name) return []
    const lines = readFileSync(join(folder, file), 'utf8').trimEnd().split('\n')
    return lines.flatMap(line => {
      const [time, text] = JSON.parse(line) as [number, string]
      return time < since ? [] : [{ time, by: name.startsWith('shell') ? name : `agent ${name}`, text }]
    })
  })
}

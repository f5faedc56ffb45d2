import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import type { CreateConversationParams } from '#shared/conversations.ts'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { launchTolvan, type Tolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'
import { addProject, createTask, STORES_PART } from '../support/window-stores.ts'

declare const appState: AppState
declare const tolvanEvents: unknown[]

const LINES = 10_000
const POURING_AGENTS = 9

/**
 * Replaces an agent. Its prompt says how many lines it prints at first, and how many more every 20 ms: "100 2" prints
 * 100 lines and then two at a time, and "0 all" as much as its terminal accepts. It answers each key with a new title.
 */
const AGENT = String.raw`
if (process.argv.includes('--version')) {
  console.log('1.0.0')
  process.exit()
}
const [first, more] = process.argv.at(-1).split(' ')
let line = 0
const print = (count, then) => {
  const next = () => '\x1b[32m✓\x1b[39m src/file-' + ++line + '.ts \x1b[2m(' + (line % 97) + ' tests)\x1b[22m\r\n'
  process.stdout.write(Array.from({ length: count }, next).join(''), then)
}
let keys = 0
process.stdin.setRawMode(true)
process.stdin.on('data', () => process.stdout.write('\x1b]0;key ' + ++keys + '\x07'))
const pour = () => print(50, () => setImmediate(pour))
print(Number(first), () => (more === 'all' ? pour() : setInterval(() => print(Number(more)), 20)))
`

/** Runs the program with a project in which agents print as their prompts say. */
async function withAgents<T>(measure: (tolvan: Tolvan, projectId: string) => Promise<T>): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-bench-task-screen-'))
  const home = join(folder, 'home')
  mkdirSync(join(home, 'bin'), { recursive: true })
  writeFileSync(join(home, 'bin/agent.cjs'), AGENT)
  const script = `#!/bin/sh\nexec '${process.execPath}' '${home}/bin/agent.cjs' "$@"\n`
  writeFileSync(join(home, 'bin/codex'), script, { mode: 0o755 })
  const tolvan = await launchTolvan({
    home,
    windowPart: STORES_PART,
    env: { PATH: `${home}/bin:${process.env.PATH}`, TMUX_TMPDIR: folder },
  })
  try {
    const projectId = await addProject(tolvan, join(folder, 'app'), 'app')
    // The events that a tested window records are not part of the program.
    await tolvan.page.evaluate(() => void setInterval(() => (tolvanEvents.length = 0), 100))
    return await measure(tolvan, projectId)
  } finally {
    await tolvan.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

const conversation = (projectId: string, taskId: string, id: string, initialPrompt: string) =>
  ({ id, projectId, taskId, provider: 'codex', title: id, initialPrompt }) satisfies CreateConversationParams

const keyAmongAgents = () =>
  withAgents(async (tolvan, projectId) => {
    await createTask(tolvan, projectId, 'task', {
      initialConversation: conversation(projectId, 'task', 'shown', '0 2'),
    })
    const others = Array.from({ length: POURING_AGENTS }, (_, index) =>
      conversation(projectId, 'task', `other-${index}`, '0 all'),
    )
    await tolvan.page.evaluate(async all => {
      const { projectId: project, taskId } = all[0]!
      appState.navigation.navigate('task', { projectId: project, taskId })
      const task = appState.projects.projects.get(project)!.mountedProject!.taskManager.tasks.get(taskId)!
      const { conversations } = task.provisionedTask!
      for (const params of all) await conversations.createConversation(params)
      const terminals = () => [...conversations.conversations.values()].map(({ session }) => session.pty?.terminal)
      Object.assign(globalThis, { terminals })
    }, others)
    type Terminals = () => (import('@xterm/xterm').Terminal | undefined)[]
    await waitFor('all agents to print', () =>
      tolvan.page.evaluate(() =>
        (globalThis as unknown as { terminals: Terminals })
          .terminals()
          .every(terminal => terminal && terminal.buffer.active.length > 500),
      ),
    )
    const times = await tolvan.page.evaluate(async () => {
      const [terminal] = (globalThis as unknown as { terminals: Terminals }).terminals()
      const all: number[] = []
      for (let round = 0; round < 200; round++) {
        const pressed = performance.now()
        await new Promise<void>(resolve => {
          const title = terminal!.onTitleChange(() => {
            title.dispose()
            resolve()
          })
          terminal!.input('x')
        })
        all.push(performance.now() - pressed)
        await new Promise(resolve => setTimeout(resolve, 37))
      }
      return all
    })
    return median(times)
  })

const otherTask = () =>
  withAgents(async (tolvan, projectId) => {
    const ids = ['one', 'two']
    for (const id of ids) {
      const initialConversation = conversation(projectId, id, `talk-${id}`, `${LINES} 0`)
      await createTask(tolvan, projectId, id, { initialConversation })
      await tolvan.page.evaluate(place => appState.navigation.navigate('task', place), { projectId, taskId: id })
      await tolvan.page.getByText(`src/file-${LINES}.ts`).waitFor()
    }
    const times = await tolvan.page.evaluate(
      async ([project, tasks]) => {
        const all: number[] = []
        for (let round = 0; round < 20; round++) {
          const before = document.activeElement
          const started = performance.now()
          appState.navigation.navigate('task', { projectId: project, taskId: tasks[round % 2]! })
          let pane: Element | null | undefined
          do {
            await new Promise(requestAnimationFrame)
            pane = document.activeElement?.closest('[data-slot=terminal-pane]')
          } while (document.activeElement === before || !pane?.textContent.includes('src/file'))
          all.push(performance.now() - started)
          await new Promise(resolve => setTimeout(resolve, 200))
        }
        return all
      },
      [projectId, ids] as const,
    )
    return median(times)
  })

export const rows: BenchRow[] = [
  {
    name: 'a key to its echo from the agent on screen while nine others pour out text',
    limit: 16,
    unit: 'ms',
    run: keyAmongAgents,
  },
  {
    name: 'from one live task to another, 10,000 lines each, until its text is there and takes keys',
    // Four frames.
    limit: 67,
    unit: 'ms',
    run: otherTask,
  },
]

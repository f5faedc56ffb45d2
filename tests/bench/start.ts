import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'

import type { AppState } from '../../src/renderer/stores/app-state/app-state.ts'
import { taskForAgent } from '../support/agent.ts'
import type { BenchRow } from '../support/bench.ts'
import { TestRepository } from '../support/repositories.ts'
import { launchTolvan } from '../support/tolvan.ts'
import { waitFor } from '../support/wait-for.ts'
import { STORES_PART } from '../support/window-stores.ts'

declare const appState: AppState

const PROJECTS = 40
/** The start is over when no program was started for this long. */
const QUIET_MS = 4000

/** How many programs the main process starts until all projects are open and nothing more happens. */
async function countPrograms(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'tolvan-bench-start-'))
  const list = join(folder, 'programs')
  const count = () => (existsSync(list) ? readFileSync(list, 'utf8').split('\n').length - 1 : 0)
  const tolvan = await launchTolvan({
    windowPart: STORES_PART,
    env: {
      NODE_OPTIONS: `--import=${join(import.meta.dirname, '../support/count-programs.mjs')}`,
      COUNT_FILE: list,
      TMUX_TMPDIR: folder,
    },
  })
  try {
    for (let index = 0; index < PROJECTS; index++) {
      const remote = TestRepository.create(join(folder, `remote-${index}`), '--bare')
      const repository = TestRepository.create(join(folder, `project-${index}`))
      repository.commit('first', { 'a.txt': 'a\n' })
      repository.git('remote', 'add', 'origin', remote.path)
      repository.git('push', '-q', '-u', 'origin', 'main')
      const { id } = await tolvan.invoke('projects.createLocalProject', { name: `${index}`, path: repository.path })
      await tolvan.invoke('tasks.createTask', taskForAgent(id, `task-${index}`, { initialConversation: undefined }))
    }
    await tolvan.kill()
    rmSync(list)
    await tolvan.restart()
    await waitFor('all projects to open', () =>
      tolvan.page.evaluate(
        wanted => [...appState.projects.projects.values()].filter(({ state }) => state === 'mounted').length === wanted,
        PROJECTS,
      ),
    )
    for (let before = -1; before !== count();) {
      before = count()
      await sleep(QUIET_MS)
    }
    return count()
  } finally {
    await tolvan.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}

export const rows: BenchRow[] = [
  {
    name: 'a start with 40 projects: programs that the main process starts',
    limit: 300,
    unit: 'programs',
    run: countPrograms,
  },
]

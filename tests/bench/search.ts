import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { closeDatabase, initializeDatabase, sqlite, transaction } from '../../src/main/core/db/index.ts'
import { searchService } from '../../src/main/workspace/search/index.ts'
import { median, type BenchRow } from '../support/bench.ts'

export const rows: BenchRow[] = [
  {
    name: 'an answer of the command palette from 100,000 entries, median over a text as it is typed',
    // One frame, so that the list keeps up with the keys.
    limit: 6,
    unit: 'ms',
    run: measure,
  },
]

const PROJECTS = 200
const TASKS = 40_000
const CONVERSATIONS = 59_800

async function measure(): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'tolvan-bench-'))
  try {
    initializeDatabase({ userDataPath: folder, migrationsPath: join(import.meta.dirname, '../../migrations') })
    fillTables(randomText())
    searchService.backfill()

    const times: number[] = []
    for (const task of sqlite().prepare('SELECT name FROM tasks LIMIT 10').all()) {
      const typed = String(task.name).split(' ', 2).join(' ')
      let hits = 0
      for (let end = 1; end <= typed.length; end++) {
        const start = performance.now()
        hits = searchService.search({ query: typed.slice(0, end), context: { projectId: 'p1', taskId: 't1' } }).length
        times.push(performance.now() - start)
      }
      if (hits === 0) throw new Error(`"${typed}" was not found`)
    }
    return median(times)
  } finally {
    closeDatabase()
    await rm(folder, { recursive: true })
  }
}

/**
 * Returns texts with the given number of words, a few common and most of them rare, as in any language. They are the
 * same in every run.
 */
function randomText(): (length: number) => string {
  let state = 1
  const random = () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
  const pick = (list: ArrayLike<string>) => list[Math.floor(random() * list.length)] ?? ''
  const syllable = () => pick('bcdfghklmnprstvw') + pick('aeiou') + pick(['', '', 'n', 'r', 's', 't'])
  const vocabulary = Array.from({ length: 4000 }, () => Array.from({ length: 1 + random() * 3 }, syllable).join(''))
  return length => Array.from({ length }, () => vocabulary[Math.floor(vocabulary.length ** random()) - 1]).join(' ')
}

function fillTables(text: (length: number) => string): void {
  const insert = (table: string, columns: string) =>
    sqlite().prepare(`INSERT INTO ${table} (${columns}) VALUES (${columns.replaceAll(/\w+/g, '?')})`)
  const project = insert('projects', 'id, name, path')
  const task = insert('tasks', 'id, project_id, name, task_branch, status')
  const conversation = insert('conversations', 'id, project_id, task_id, title')
  transaction(() => {
    for (let i = 0; i < PROJECTS; i++) project.run(`p${i}`, text(2), `/home/me/${text(1)}-${i}`)
    for (let i = 0; i < TASKS; i++) {
      const title = text(4)
      task.run(`t${i}`, `p${i % PROJECTS}`, title, `tolvan/${title.replaceAll(' ', '-')}`, 'in_progress')
    }
    for (let i = 0; i < CONVERSATIONS; i++) {
      const owner = i % TASKS
      conversation.run(`c${i}`, `p${owner % PROJECTS}`, `t${owner}`, text(2))
    }
  })
}

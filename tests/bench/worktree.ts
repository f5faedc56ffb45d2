/*
 * Times two ways of making a worktree from the same temporary repository of 2,000 small files:
 * through an opened project, and with a bare `git worktree add`. Both run in every round, and the
 * result is the median of the first minus 1.3 times the median of the second. All of it lies under
 * one temporary root, which is deleted even when a round fails.
 */
import { mkdtemp, realpath, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

import { LocalExecutionContext } from '../../src/main/host/exec/index.ts'
import { median, type BenchRow } from '../support/bench.ts'
import { TestRepository } from '../support/repositories.ts'
import { openProject } from '../support/worktree-project.ts'

export const rows: BenchRow[] = [
  {
    name: "a new task's folder with its 2,000 files, beyond 1.3 times `git worktree add` itself",
    limit: 60,
    unit: 'ms',
    run,
  },
]

const ROUNDS = 9

async function run(): Promise<number> {
  const root = await realpath(await mkdtemp(join(tmpdir(), 'tolvan-bench-')))
  try {
    const repository = TestRepository.create(join(root, 'app'))
    const files = Array.from({ length: 2000 }, (_, n) => [
      `src/${n % 50}/${n}.ts`,
      `export const n = ${n}\n`.repeat(50),
    ])
    repository.commit('first', { '.gitignore': '.env\n', ...Object.fromEntries(files) })
    repository.write({ '.env': 'KEY=1\n', '.tolvan.json': '{}' })
    const { worktrees } = await openProject(repository, {
      id: '12345678',
      name: 'app',
      worktreeDirectory: join(root, 'worktrees'),
    })
    const git = new LocalExecutionContext({ root: repository.path })

    const ours: number[] = []
    const gits: number[] = []
    // Run in turns, so that a busy moment of the machine affects both.
    for (let round = 0; round < ROUNDS; round++) {
      ours.push(
        await timeOf(async () => {
          // A failure comes back as a result and would otherwise be counted as a very quick round.
          // The round in the branch name keeps the names apart.
          const made = await worktrees.checkoutBranchWorktree({ type: 'local', branch: 'main' }, `tolvan/${round}`)
          if (!made.success) throw new Error(`No worktree was made: ${JSON.stringify(made.error)}`)
        }),
      )
      gits.push(
        await timeOf(() => git.exec('git', ['worktree', 'add', '-b', `git/${round}`, join(root, `git-${round}`)])),
      )
    }
    // With medians of 130 and 60 ms this gives 130 - 78 = 52; a negative result is possible.
    return median(ours) - 1.3 * median(gits)
  } finally {
    await rm(root, { recursive: true })
  }
}

async function timeOf(work: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  await work()
  return performance.now() - start
}

import { execFile, execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { GIT_EXECUTABLE, LocalExecutionContext } from '../../src/main/host/exec/index.ts'
import { LocalFileSystem } from '../../src/main/host/fs/index.ts'
import { GitService } from '../../src/main/workspace/git/index.ts'
import { compareTimes } from '../support/compare-times.ts'
import { TestRepository } from '../support/repositories.ts'

export const name = 'the first page of the history of 100,000 commits, over git log itself'
export const limit = 50

const COMMITS = 100_000

export async function run(): Promise<{ value: number; unit: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'tolvan-bench-'))
  try {
    const repository = TestRepository.create(folder)
    const commits = Array.from({ length: COMMITS }, (_, i) => {
      const message = `Change number ${i}`
      return `commit refs/heads/main\ncommitter Ada <ada@example.com> ${1e9 + i} +0000\ndata ${message.length}\n${message}\n`
    })
    execFileSync(GIT_EXECUTABLE, ['fast-import', '--quiet'], { cwd: folder, input: commits.join('') })
    // Others have all but the last ten, as on most days.
    repository.git('remote', 'add', 'origin', '../elsewhere')
    repository.git('update-ref', 'refs/remotes/origin/main', 'main~10')

    const context = new LocalExecutionContext({ root: folder })
    const service = new GitService(context, context, new LocalFileSystem(folder))
    const { ours, theirs } = await compareTimes(
      async () => {
        const page = await service.getLog()
        if (page.commits.length !== 50 || page.aheadCount !== 10) throw new Error('The page is wrong')
      },
      () => promisify(execFile)(GIT_EXECUTABLE, ['log', '--max-count=50'], { cwd: folder }),
    )
    return { value: ours - theirs, unit: 'ms' }
  } finally {
    await rm(folder, { recursive: true })
  }
}

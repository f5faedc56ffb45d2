import { execFile, execFileSync } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { GIT_EXECUTABLE, LocalExecutionContext } from '../../src/main/host/exec/index.ts'
import { LocalFileSystem } from '../../src/main/host/fs/index.ts'
import { GitService } from '../../src/main/workspace/git/index.ts'
import { compareTimes, type BenchRow } from '../support/bench.ts'
import { TestRepository } from '../support/repositories.ts'

export const rows: BenchRow[] = [
  {
    name: 'the full status of 10,000 changed files, against git status and both git diff --numstat run at once',
    limit: 1.1,
    unit: 'times',
    run: () =>
      withRepository(async (repository, service, git) => {
        changeFiles(repository, 10_000)
        const { ours, theirs } = await compareTimes(
          async () => {
            const { staged, unstaged } = await service.getFullStatus()
            if (staged.length + unstaged.length !== 10_000) throw new Error('The status is not complete')
          },
          () => Promise.all([git('status'), git('diff', '--numstat', '--cached'), git('diff', '--numstat')]),
        )
        return ours / theirs
      }),
  },
  {
    name: 'the first page of the history of 100,000 commits, over git log itself',
    limit: 30,
    unit: 'ms',
    run: () =>
      withRepository(async (repository, service, git) => {
        writeHistory(repository, 100_000)
        const { ours, theirs } = await compareTimes(
          async () => {
            const page = await service.getLog()
            if (page.commits.length !== 50 || page.aheadCount !== 10) throw new Error('The page is wrong')
          },
          () => git('log', '--max-count=50'),
        )
        return ours - theirs
      }),
  },
]

async function withRepository(
  measure: (
    repository: TestRepository,
    service: GitService,
    git: (...args: string[]) => Promise<unknown>,
  ) => Promise<number>,
): Promise<number> {
  const folder = await mkdtemp(join(tmpdir(), 'tolvan-bench-'))
  const context = new LocalExecutionContext({ root: folder })
  const service = new GitService(context, context, new LocalFileSystem(folder))
  const git = (...args: string[]) => promisify(execFile)(GIT_EXECUTABLE, args, { cwd: folder, maxBuffer: Infinity })
  try {
    return await measure(TestRepository.create(folder), service, git)
  } finally {
    await rm(folder, { recursive: true })
  }
}

/** The repository after a long day of an agent: most files are changed, some of them are staged, and a tenth is new. */
function changeFiles(repository: TestRepository, count: number): void {
  const line = 'a line of code of the usual length\n'
  const files = (from: number, to: number, text: string) => {
    const numbers = Array.from({ length: (to - from) * count }, (_, i) => from * count + i)
    return Object.fromEntries(
      numbers.map(i => [`src/part-${i % 100}/file-${i}.ts`, `// file ${i}\n${text}${line.repeat(40)}`]),
    )
  }
  repository.commit('first', files(0, 0.9, ''))
  repository.write(files(0, 0.3, '// staged\n'))
  repository.git('add', '-A')
  repository.write(files(0.3, 1, '// later\n'))
}

/** The remote has all commits but the last ten, as on most days. */
function writeHistory(repository: TestRepository, count: number): void {
  const commits = Array.from({ length: count }, (_, i) => {
    const message = `Change number ${i}`
    const author = `Ada <ada@example.com> ${1_000_000_000 + i} +0000`
    return `commit refs/heads/main\ncommitter ${author}\ndata ${message.length}\n${message}\n`
  })
  execFileSync(GIT_EXECUTABLE, ['fast-import', '--quiet'], { cwd: repository.path, input: commits.join('') })
  repository.git('remote', 'add', 'origin', '../elsewhere')
  repository.git('update-ref', 'refs/remotes/origin/main', 'main~10')
  repository.git('branch', '-q', '--set-upstream-to=origin/main')
}

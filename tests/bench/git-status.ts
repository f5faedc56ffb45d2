import { execFile } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'

import { GIT_EXECUTABLE, LocalExecutionContext } from '../../src/main/host/exec/index.ts'
import { LocalFileSystem } from '../../src/main/host/fs/index.ts'
import { GitService } from '../../src/main/workspace/git/index.ts'
import { compareTimes } from '../support/compare-times.ts'
import { TestRepository } from '../support/repositories.ts'

export const name = 'the full status of 10,000 changed files, against git status and both git diff --numstat at once'
export const limit = 1.2

const FILES = 10_000

export async function run(): Promise<{ value: number; unit: string }> {
  const folder = await mkdtemp(join(tmpdir(), 'tolvan-bench-'))
  try {
    const repository = TestRepository.create(folder)
    const files = (from: number, to: number, text: string) =>
      Object.fromEntries(
        Array.from({ length: (to - from) * FILES }, (_, i) => {
          const number = from * FILES + i
          return [`src/part-${number % 100}/file-${number}.ts`, `// ${number}\n${text.repeat(40)}`]
        }),
      )
    const line = 'a line of code of the usual length\n'
    // As after an agent's long day: most files are changed, some of them staged, and a tenth is new.
    repository.commit('first', files(0, 0.9, line))
    repository.write(files(0, 0.3, `${line}// staged\n`))
    repository.git('add', '-A')
    repository.write(files(0.3, 1, `${line}// later\n`))

    const context = new LocalExecutionContext({ root: folder })
    const service = new GitService(context, context, new LocalFileSystem(folder))
    const git = (...args: string[]) => promisify(execFile)(GIT_EXECUTABLE, args, { cwd: folder, maxBuffer: Infinity })
    const { ours, theirs } = await compareTimes(
      async () => {
        const { staged, unstaged } = await service.getFullStatus()
        if (staged.length + unstaged.length !== FILES) throw new Error('The status is not complete')
      },
      () => Promise.all([git('status'), git('diff', '--numstat', '--cached'), git('diff', '--numstat')]),
    )
    return { value: ours / theirs, unit: 'times' }
  } finally {
    await rm(folder, { recursive: true })
  }
}

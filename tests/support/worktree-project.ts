import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

import { LocalExecutionContext } from '../../src/main/host/exec/index.ts'
import { LocalProjectSettingsProvider } from '../../src/main/workspace/project-config/index.ts'
import { LocalWorktreeHost, WorktreeService } from '../../src/main/workspace/worktrees/index.ts'
import { TestRepository } from './repositories.ts'

type Exec = LocalExecutionContext['exec']

interface Options {
  id: string
  name: string
  /** Where all projects have their worktrees. */
  worktreeDirectory: string
  /** Lets a test stand between the service and git. */
  around?: (exec: Exec) => Exec
}

/** A local project over a repository, opened the way the program opens it. */
export async function openProject(repository: TestRepository, options: Options) {
  const { id: projectId, name, worktreeDirectory, around } = options
  mkdirSync(worktreeDirectory, { recursive: true })
  const repoPath = repository.path
  const ctx = new LocalExecutionContext({ root: repoPath })
  if (around) ctx.exec = around(ctx.exec.bind(ctx))
  const worktrees = new WorktreeService({
    projectId,
    repoPath,
    worktreePoolPath: join(worktreeDirectory, name),
    projectSettings: new LocalProjectSettingsProvider(repoPath, 'main', async () => worktreeDirectory),
    ctx,
    authCtx: ctx,
    host: await LocalWorktreeHost.create({ allowedRoots: [repoPath, worktreeDirectory] }),
    unfinishedLimitMs: 500,
  })
  return { repository, worktrees }
}

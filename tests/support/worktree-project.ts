import { mkdirSync } from 'node:fs'
import { join } from 'node:path'

import { LocalExecutionContext, SshExecutionContext } from '../../src/main/host/exec/index.ts'
import { SshFileSystem } from '../../src/main/host/fs/index.ts'
import type { SshClientProxy } from '../../src/main/host/ssh/index.ts'
import {
  LocalProjectSettingsProvider,
  SshProjectSettingsProvider,
} from '../../src/main/workspace/project-config/index.ts'
import {
  type FindOccupant,
  LocalWorktreeHost,
  SshWorktreeHost,
  WorktreeService,
} from '../../src/main/workspace/worktrees/index.ts'
import type { TestRepository } from './repositories.ts'

type Exec = LocalExecutionContext['exec']

interface Options {
  id: string
  name: string
  /** The folder for the worktrees of all projects. */
  worktreeDirectory: string
  /** Lets a test intercept the git commands of the service. */
  around?: (exec: Exec) => Exec
  findOccupant?: FindOccupant
  isHeldBack?: (folder: string) => boolean
  /** How long to wait for another git that creates a worktree. Short, since most tests have none. */
  unfinishedLimitMs?: number
}

/** Opens the worktrees of a project on this machine, as the program does. */
export async function openProject(repository: TestRepository, options: Options) {
  const {
    id: projectId,
    name,
    worktreeDirectory,
    around,
    findOccupant = () => undefined,
    isHeldBack,
    unfinishedLimitMs = 500,
  } = options
  mkdirSync(worktreeDirectory, { recursive: true })
  const repoPath = repository.path
  const ctx = new LocalExecutionContext({ root: repoPath })
  if (around) ctx.exec = around(ctx.exec.bind(ctx))
  const worktrees = new WorktreeService({
    projectId,
    repoPath,
    worktreePools: [join(worktreeDirectory, name)],
    projectSettings: new LocalProjectSettingsProvider(repoPath, 'main', () => worktreeDirectory),
    ctx,
    authCtx: ctx,
    host: await LocalWorktreeHost.create({ allowedRoots: [repoPath, worktreeDirectory] }),
    findOccupant,
    isHeldBack,
    unfinishedLimitMs,
  })
  return { repository, worktrees }
}

/** The same for a project on an SSH host, whose worktrees are in its own folder. */
export async function openSshProject(repository: TestRepository, proxy: SshClientProxy, name: string) {
  const repoPath = repository.path
  const ctx = new SshExecutionContext(proxy, { root: repoPath })
  const rootFs = new SshFileSystem(proxy, '/')
  const settings = new SshProjectSettingsProvider(new SshFileSystem(proxy, repoPath), 'main', rootFs, repoPath, ctx)
  const worktreePoolPath = join(await settings.getWorktreeDirectory(), name)
  const worktrees = new WorktreeService({
    projectId: '12345678-90ab',
    repoPath,
    worktreePools: [worktreePoolPath],
    projectSettings: settings,
    ctx,
    authCtx: ctx,
    host: new SshWorktreeHost(rootFs, ctx, 'connection'),
    findOccupant: () => undefined,
    unfinishedLimitMs: 500,
  })
  return { settings, worktrees, pool: worktreePoolPath }
}

import { join, posix, resolve } from 'node:path'

import { errorMessage } from '#shared/error-message.ts'
import { bareRefName } from '#shared/git.ts'
import type { LocalProject, Project, SshProject } from '#shared/projects.ts'

import { killTmuxSessions } from '../../agents/programs/index.ts'
import { db, run } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import type { IExecutionContext } from '../../host/exec/index.ts'
import { makeFolders, SshFileSystem } from '../../host/fs/index.ts'
import { sshConnectionManager } from '../../host/ssh/index.ts'
import { createGitRunner, explain, type GitService } from '../git/index.ts'
import { LocalProjectSettingsProvider, SshProjectSettingsProvider } from '../project-config/index.ts'
import { openFolder, openMachine, type Folder } from '../workspaces/index.ts'
import { LocalWorktreeHost, SshWorktreeHost } from '../worktrees/index.ts'
import { findLeftSessions } from './left-sessions.ts'
import { ProjectProvider } from './project-provider.ts'
import { findWorktreeDirectories, getPoolFolderName } from './worktree-pools.ts'

const NO_REPOSITORY =
  'The git repository of this project is gone: there is none in its folder ".git". Put that back, for example from a ' +
  'backup, or remove the project.'

export async function createProvider(project: Project): Promise<ProjectProvider> {
  const provider = await (project.type === 'ssh' ? createSshProvider(project) : createLocalProvider(project))
  void noteCommit(provider)
  return provider
}

/** Stores a commit by which the repository is known after its folder was moved. */
async function noteCommit({ projectId, ctx }: ProjectProvider): Promise<void> {
  try {
    const { stdout } = await ctx.exec('git', ['rev-parse', '--verify', '--quiet', 'HEAD'])
    run(db.updateTable('projects').set({ known_commit: stdout.trim() }).where('id', '=', projectId))
  } catch {
    // There is no commit yet, or the project was closed at once.
  }
}

async function createLocalProvider(project: LocalProject): Promise<ProjectProvider> {
  const type = { kind: 'local' } as const
  const folder = openFolder(type, project.path)
  const defaultBranch = await readDefaultBranch(project, folder.git)
  const settings = new LocalProjectSettingsProvider(project.path, defaultBranch)
  await killTmuxSessions(openMachine(type), await findLeftSessions(project, type, settings))
  const allowedRoots = [project.path, resolve(project.path, await findGitFolder(folder.ctx))]
  const worktreeHost = await LocalWorktreeHost.create({ allowedRoots })
  const findPools = async () => {
    const directories = await findWorktreeDirectories(project, settings)
    await makeFolders(directories[0]!).catch((error: unknown) => warnOfPool(project, error))
    await worktreeHost.allow(directories)
    return directories.map(directory => join(directory, getPoolFolderName(project)))
  }
  return new ProjectProvider({
    project,
    type,
    folder,
    settings,
    findPools,
    worktreePools: await findPools(),
    worktreeHost,
  })
}

/** The git folder is elsewhere if the project is itself a worktree or a submodule. */
async function findGitFolder(ctx: IExecutionContext): Promise<string> {
  const { stdout } = await createGitRunner(ctx)(['rev-parse', '--git-common-dir']).catch((error: unknown) => {
    const reason = explain(error)
    throw new Error(reason.startsWith('not a git repository') ? NO_REPOSITORY : reason, { cause: error })
  })
  return stdout.trimEnd()
}

/** The disk of the folder for new worktrees may be missing, or only be read. Then only new tasks fail, and say why. */
function warnOfPool({ id }: Project, error: unknown): void {
  log.warn('The folder for new worktrees cannot be made', { projectId: id, error: errorMessage(error) })
}

async function createSshProvider(project: SshProject): Promise<ProjectProvider> {
  try {
    const { connectionId } = project
    if (connectionId === null) throw new Error('The SSH connection of this project was deleted')
    const proxy = await sshConnectionManager.connect(connectionId)
    const type = { kind: 'ssh', proxy, connectionId } as const
    const folder = openFolder(type, project.path)
    const rootFs = new SshFileSystem(proxy, '/')
    const defaultBranch = readDefaultBranch(project, folder.git)
    const settings = new SshProjectSettingsProvider(folder.fs, defaultBranch, rootFs, project.path, folder.ctx)
    const worktreeHost = new SshWorktreeHost(rootFs, folder.ctx, connectionId)
    const preparePools = async (directories: string[]) => {
      await worktreeHost.mkdirAbsolute(directories[0]!).catch((error: unknown) => {
        if (!proxy.isConnected) throw error
        warnOfPool(project, error)
      })
      return directories.map(directory => posix.join(directory, getPoolFolderName(project)))
    }
    const findPools = async () => preparePools(await findWorktreeDirectories(project, settings))
    // All asked at once, since a distant host takes long to answer.
    const gitFolder = findGitFolder(folder.ctx)
    const questions = Promise.all([
      findWorktreeDirectories(project, settings),
      findLeftSessions(project, type, settings),
      defaultBranch,
      gitFolder,
    ])
    questions.catch(() => undefined)
    // Without this check a missing folder would be created.
    if (!(await isFolder(folder))) throw new Error(`There is no folder ${project.path}`)
    // Says so if there is no repository, whatever else is wrong then.
    await gitFolder
    const [directories, leftSessions] = await questions
    const [worktreePools] = await Promise.all([
      preparePools(directories),
      killTmuxSessions(openMachine(type), leftSessions),
    ])
    return new ProjectProvider({ project, type, folder, settings, findPools, worktreePools, worktreeHost })
  } catch (error) {
    log.warn('createSshProvider: SSH connection failed', { projectId: project.id, error: errorMessage(error) })
    throw error
  }
}

async function isFolder({ fs }: Folder): Promise<boolean> {
  return (await fs.stat(''))?.type === 'dir'
}

/** Whether the host can be reached but does not have the project's folder. */
export async function isMissingOnHost({ connectionId, path }: SshProject): Promise<boolean> {
  if (connectionId === null || !sshConnectionManager.isConnected(connectionId)) return false
  const proxy = await sshConnectionManager.connect(connectionId)
  return !(await isFolder(openFolder({ kind: 'ssh', proxy, connectionId }, path)))
}

/** The name of the branch that tasks start from, without its remote. */
async function readDefaultBranch({ baseRef }: Project, git: GitService): Promise<string> {
  return bareRefName(baseRef, await git.getRemotes())
}

import { join, dirname, posix } from 'node:path'

import { githubCloneUrl } from '#shared/github-repository.ts'
import type { CreatedRepository, NewRepository } from '#shared/github.ts'

import { endProgramsNamed } from '../../agents/programs/index.ts'
import { onPageGone } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { appSettingsService } from '../../core/settings/index.ts'
import { createGitRunner, explain, networkFailure, whenRefused } from '../../workspace/git/index.ts'
import { openFolder, reachMachine } from '../../workspace/workspaces/index.ts'
import { githubMessage } from './github-message.ts'
import { findNameFault } from './repository-names.ts'
import type { GitHubRepositoryServiceImpl } from './repository-service.ts'

export interface NewProjectFolder {
  targetPath: string
  name: string
  description?: string
  /** Absent for this machine. */
  connectionId?: string
}

/** The running clones, by machine and folder. */
const clones = new Map<string, AbortController>()

const placeOf = (targetPath: string, connectionId = '') => `${connectionId}:${targetPath}`

/**
 * Clones a repository, and creates the parent folder if it is missing. Git deletes what it has written when it fails or
 * is ended.
 */
export async function cloneRepository(address: string, targetPath: string, connectionId?: string): Promise<void> {
  // The last part of the path is a name that somebody typed, which must not lead to another folder.
  if (/(^|[/\\])\.\.?([/\\]|$)/.test(targetPath)) throw new Error(`A new folder can not have the path ${targetPath}`)
  const place = placeOf(targetPath, connectionId)
  if (clones.has(place)) throw new Error(`A repository is already being cloned to ${targetPath}`)
  const ending = new AbortController()
  const { signal } = ending
  clones.set(place, ending)
  try {
    const machine = await reachMachine(connectionId)
    const parent = machine.kind === 'ssh' ? posix.dirname(targetPath) : dirname(targetPath)
    const { fs, authCtx } = openFolder(machine, parent)
    await fs.mkdir('.', { recursive: true })
    const clone = ['clone', '--quiet', '--', address, targetPath]
    await createGitRunner(authCtx)(clone, { signal }).catch(async (error: unknown) => {
      // Hosts ignore that a command of root was cancelled.
      if (signal.aborted && machine.kind === 'ssh')
        await authCtx.exec('/bin/sh', ['-c', endProgramsNamed(clone.join(' '))])
      const failure = networkFailure(error)
      throw failure ? new Error(failure.message, { cause: error }) : error
    })
  } finally {
    clones.delete(place)
  }
}

/** Ends git if it is cloning to this folder. */
export function cancelClone(targetPath: string, connectionId?: string): void {
  clones.get(placeOf(targetPath, connectionId))?.abort(new Error('The clone was cancelled'))
}

// Nobody would add these projects.
onPageGone(() => {
  for (const ending of clones.values()) ending.abort(new Error('The window was closed'))
})

/** Gives the clone of an empty repository its first commit, and pushes it. Can be repeated after a failure. */
export async function initializeNewProject({
  targetPath,
  name,
  description,
  connectionId,
}: NewProjectFolder): Promise<void> {
  const { fs, authCtx } = openFolder(await reachMachine(connectionId), targetPath)
  if (!(await fs.exists('.'))) throw new Error('Local path does not exist')
  await fs.write('README.md', description ? `# ${name}\n\n${description}\n` : `# ${name}\n`)
  const git = createGitRunner(authCtx)
  await git(['add', 'README.md'])
  // An earlier try may have committed it already, and failed to push.
  const isCommitted = await git(['diff', '--cached', '--quiet']).then(() => true, whenRefused(false))
  if (!isCommitted) await git(['commit', '-m', 'Initial commit'])
  // Pushes the branch whatever its name is. It becomes the default branch.
  await git(['push', '-u', 'origin', 'HEAD']).catch((error: unknown) => {
    log.warn('Failed to push the first commit:', explain(error))
    throw new Error('Failed to push to remote repository')
  })
}

export type NewProjectResult =
  | {
      success: true
      projectPath: string
      repoUrl: string
      nameWithOwner: string
      defaultBranch: string
      githubRepoCreated: true
    }
  /** `githubRepoCreated` is true even if the repository was deleted again. */
  | { success: false; error: string; repoUrl?: string; githubRepoCreated: boolean }

/**
 * Creates a repository on GitHub and clones it with a first commit. If a step fails, the repository is deleted again.
 */
export async function createNewProject(
  repositories: GitHubRepositoryServiceImpl,
  request: NewRepository,
): Promise<NewProjectResult> {
  let created: CreatedRepository | undefined
  try {
    const fault = findNameFault(request.name)
    if (fault) throw new Error(fault)
    created = await repositories.createRepository(request)
    const { url: repoUrl, nameWithOwner, defaultBranch } = created
    const projectPath = join(appSettingsService.get('localProject').defaultProjectsDirectory, request.name)
    await cloneRepository(githubCloneUrl(nameWithOwner), projectPath)
    await initializeNewProject({ ...request, targetPath: projectPath })
    return { success: true, projectPath, repoUrl, nameWithOwner, defaultBranch, githubRepoCreated: true }
  } catch (error) {
    const reason = githubMessage(error) || 'Failed to create project'
    log.error('Failed to create new project:', reason)
    if (created) await removeAgain(repositories, created)
    return { success: false, error: reason, repoUrl: created?.url, githubRepoCreated: created !== undefined }
  }
}

async function removeAgain(repositories: GitHubRepositoryServiceImpl, created: CreatedRepository): Promise<void> {
  const [owner = '', name = ''] = created.nameWithOwner.split('/')
  await repositories
    .deleteRepository(owner, name)
    .catch((error: unknown) =>
      log.error('Failed to clean up GitHub repo after project creation failure:', githubMessage(error)),
    )
}

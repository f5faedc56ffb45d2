import { randomUUID } from 'node:crypto'
import { isAbsolute } from 'node:path'

import { errorMessage } from '#shared/error-message.ts'
import { remoteNameFromQualifiedRef } from '#shared/git.ts'
import type { NewProject, Project, ProjectPathStatus } from '#shared/projects.ts'

import { db, first, NOW } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { resolveBaseRefFromRemoteDefault, type GitService, type RepositoryDetection } from '../git/index.ts'
import { openFolder, reachMachine, type WorkspaceType } from '../workspaces/index.ts'
import { findDeletion } from './delete-project.ts'
import { projectEvents } from './project-events.ts'
import { projectManager } from './project-manager.ts'
import {
  getLocalProjectByPath,
  getProjectById,
  getSshProjectByPath,
  mapProjectRowToProject,
} from './project-records.ts'

/** Returns the project that the folder belongs to, if there is one already. */
export function createLocalProject(project: NewProject): Promise<Project> {
  return register({ kind: 'local' }, project)
}

/** Returns the project that the folder belongs to, if there is one already. */
export async function createSshProject({
  connectionId,
  ...project
}: NewProject & { connectionId: string }): Promise<Project> {
  return register(await reachMachine(connectionId), project)
}

export function getLocalProjectPathStatus(path: string): Promise<ProjectPathStatus> {
  return readPathStatus({ kind: 'local' }, path)
}

export async function getSshProjectPathStatus(path: string, connectionId: string): Promise<ProjectPathStatus> {
  try {
    return await readPathStatus(await reachMachine(connectionId), path)
  } catch {
    return { isDirectory: false, isGitRepo: false }
  }
}

async function readPathStatus(machine: WorkspaceType, path: string): Promise<ProjectPathStatus> {
  const git = await openRepository(machine, path)
  if (!git) return { isDirectory: false, isGitRepo: false }
  try {
    const rootPath = await git.findWorkingCopy()
    return { isDirectory: true, isGitRepo: rootPath !== undefined, rootPath }
  } catch (error) {
    return { isDirectory: true, isGitRepo: false, problem: errorMessage(error) }
  }
}

/** Returns undefined when there is no such folder. */
export async function openRepository(machine: WorkspaceType, path: string): Promise<GitService | undefined> {
  if (machine.kind === 'local' && !isAbsolute(path)) return undefined
  const { fs, git } = openFolder(machine, path)
  return (await fs.stat(''))?.type === 'dir' ? git : undefined
}

async function register(machine: WorkspaceType, request: NewProject): Promise<Project> {
  const git = await openRepository(machine, request.path)
  if (!git) throw new Error('Invalid directory')
  const { baseRef, rootPath } = await ensureGitRepository(git, request.initGitRepository ?? false)
  // Some people remove a project to add it anew at once.
  await findDeletion(findProjectAt(machine, rootPath)?.id ?? '')?.catch(() => {})
  const known = findProjectAt(machine, rootPath)
  if (known) return known
  const project = insertProject(machine, {
    id: request.id ?? randomUUID(),
    name: request.name,
    path: rootPath,
    baseRef: await resolveProjectBaseRef(git, baseRef),
  })
  // A project that cannot be opened is still added, and the window shows the reason.
  await projectManager.openProject(project)
  if (!getProjectById(project.id)) throw new Error('The project was deleted while it was being opened')
  projectEvents._emit('project:created', project)
  return project
}

async function ensureGitRepository(git: GitService, initGitRepository: boolean): Promise<RepositoryDetection> {
  const found = await git.detectInfo()
  if (found.isGitRepo) return found
  if (!initGitRepository) {
    throw new Error('Directory is not a git repository. Enable "Initialize git repository" to continue.')
  }
  await git.initRepository()
  const made = await git.detectInfo()
  if (!made.isGitRepo) throw new Error('Failed to initialize git repository')
  return made
}

/** Tasks start from the remote's main branch, even if another one is checked out. */
async function resolveProjectBaseRef(git: GitService, detectedBaseRef: string): Promise<string> {
  try {
    const remote = remoteNameFromQualifiedRef(detectedBaseRef, await git.getRemotes())
    if (remote === undefined) return detectedBaseRef
    const [gitDefaultBranch, branches] = await Promise.all([git.getDefaultBranch(remote), git.getBranches()])
    return resolveBaseRefFromRemoteDefault({ detectedBaseRef, gitDefaultBranch, branches })
  } catch (error) {
    log.debug('Failed to resolve project base ref, using detected base ref', {
      detectedBaseRef,
      error: String(error),
    })
    return detectedBaseRef
  }
}

function findProjectAt(machine: WorkspaceType, path: string): Project | undefined {
  const connectionId = machine.kind === 'ssh' ? machine.connectionId : null
  return connectionId === null ? getLocalProjectByPath(path) : getSshProjectByPath(path, connectionId)
}

/** Throws if another project of the machine has this path. */
export function refuseTakenPath(machine: WorkspaceType, path: string): void {
  const other = findProjectAt(machine, path)
  if (other) throw new Error(`This folder is already the project "${other.name}".`)
}

function insertProject(
  machine: WorkspaceType,
  { id, name, path, baseRef }: Pick<Project, 'id' | 'name' | 'path' | 'baseRef'>,
): Project {
  refuseTakenPath(machine, path)
  const row = first(
    db
      .insertInto('projects')
      .values({
        id,
        name,
        path,
        workspace_provider: machine.kind,
        base_ref: baseRef,
        ssh_connection_id: machine.kind === 'ssh' ? machine.connectionId : null,
        updated_at: NOW,
      })
      .returningAll(),
  )
  return mapProjectRowToProject(row!)
}

import { githubCloneUrl } from '#shared/github-repository.ts'
import type { Project } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'

/** The machine that the project's folder is on. */
export type ProjectKind = { type: 'local' } | { type: 'ssh'; connectionId: string }

export type ProjectCreationRequest = { name: string; path: string } & (
  | { mode: 'pick'; initGitRepository?: boolean }
  // In these modes, a new folder called `name` is created in `path`.
  | { mode: 'clone'; repositoryUrl: string }
  | { mode: 'new'; repositoryName: string; repositoryOwner: string; repositoryVisibility: 'private' | 'public' }
)

export type AdditionPhase = 'creating-repo' | 'cloning' | 'registering'

/** What a person asked for when adding a project, so that it can be tried again. */
export interface ProjectAddition {
  kind: ProjectKind
  request: ProjectCreationRequest
}

export const FIRST_PHASE: Record<ProjectCreationRequest['mode'], AdditionPhase> = {
  pick: 'registering',
  clone: 'cloning',
  new: 'creating-repo',
}

/** Returns the path that the project's folder will have. */
export function folderOf({ mode, path, name }: ProjectCreationRequest): string {
  return mode === 'pick' ? path : `${path.replace(/\/+$/, '')}/${name}`
}

/**
 * Runs all steps until the project is stored, and returns it. If one fails, the results of the earlier ones are kept. The
 * returned project has another id if its folder belongs to a known one. Each step waits for `enter`, which can throw to
 * stop.
 */
export async function addProject(
  id: string,
  { kind, request }: ProjectAddition,
  enter: (phase: AdditionPhase) => Promise<void>,
): Promise<Project> {
  const { name } = request
  const path = folderOf(request)
  const connectionId = kind.type === 'ssh' ? kind.connectionId : undefined
  if (request.mode === 'new') {
    const repository = `${request.repositoryOwner}/${request.repositoryName}`
    const begun = unfinished.get(repository) ?? { url: await createRepository(request) }
    unfinished.set(repository, begun)
    await enter('cloning')
    const place = `${connectionId ?? ''}:${path}`
    if (begun.clonedTo !== place || !(await isFolder(path, connectionId))) {
      orThrow(await rpc.github.cloneRepository(begun.url, path, connectionId))
      begun.clonedTo = place
    }
    orThrow(await rpc.github.initializeProject({ targetPath: path, name, connectionId }))
    unfinished.delete(repository)
  } else if (request.mode === 'clone') {
    orThrow(await rpc.github.cloneRepository(request.repositoryUrl, path, connectionId))
  }
  await enter('registering')
  const project = { id, path, name, initGitRepository: request.mode === 'pick' && request.initGitRepository }
  return connectionId === undefined
    ? rpc.projects.createLocalProject(project)
    : rpc.projects.createSshProject({ ...project, connectionId })
}

/** Ends a running clone. Git then deletes what it has written. */
export async function cancelClone({ kind, request }: ProjectAddition): Promise<void> {
  await rpc.github.cancelClone(folderOf(request), kind.type === 'ssh' ? kind.connectionId : undefined)
}

/** The repositories that were created, but do not have their first commit yet. A new try goes on from there. */
const unfinished = new Map<string, { url: string; clonedTo?: string }>()

async function isFolder(path: string, connectionId: string | undefined): Promise<boolean> {
  const status = await (connectionId === undefined
    ? rpc.projects.getLocalProjectPathStatus(path)
    : rpc.projects.getSshProjectPathStatus(path, connectionId))
  return status.isDirectory
}

/** Creates the repository on GitHub and returns the address to clone it from. */
async function createRepository(request: ProjectCreationRequest & { mode: 'new' }): Promise<string> {
  const { repositoryName: name, repositoryOwner: owner, repositoryVisibility } = request
  const created = orThrow(
    await rpc.github.createRepository({ name, owner, isPrivate: repositoryVisibility === 'private' }),
  )
  return githubCloneUrl(created.nameWithOwner)
}

function orThrow<T extends { success: true }>(answer: T | { success: false; error: string }): T {
  if (answer.success) return answer
  throw new Error(answer.error)
}

import { githubCloneUrl } from '#shared/github-repository.ts'
import type { Project } from '#shared/projects.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { AdditionPhase } from './project-store.ts'

/** Where a project's folder is. */
export type ProjectKind = { type: 'local' } | { type: 'ssh'; connectionId: string }

export type ProjectCreationRequest = { name: string; path: string } & (
  | { mode: 'pick'; initGitRepository?: boolean }
  // The new folder `name` is made in `path`.
  | { mode: 'clone'; repositoryUrl: string }
  | { mode: 'new'; repositoryName: string; repositoryOwner: string; repositoryVisibility: 'private' | 'public' }
)

export const FIRST_PHASE: Record<ProjectCreationRequest['mode'], AdditionPhase> = {
  pick: 'registering',
  clone: 'cloning',
  new: 'creating-repo',
}

/** The folder that the project is going to have. */
export function folderOf({ mode, path, name }: ProjectCreationRequest): string {
  return mode === 'pick' ? path : `${path.replace(/\/$/, '')}/${name}`
}

/** Does all that is needed until the project is stored. What was made on the way stays when a later step fails. */
export async function addProject(
  id: string,
  kind: ProjectKind,
  request: ProjectCreationRequest,
  enter: (phase: AdditionPhase) => void,
): Promise<Project> {
  const { name } = request
  const path = folderOf(request)
  const connectionId = kind.type === 'ssh' ? kind.connectionId : undefined
  if (request.mode === 'new') {
    const repositoryUrl = await createRepository(request)
    enter('cloning')
    orThrow(await rpc.github.cloneRepository(repositoryUrl, path, connectionId))
    orThrow(await rpc.github.initializeProject({ targetPath: path, name, connectionId }))
  } else if (request.mode === 'clone') {
    orThrow(await rpc.github.cloneRepository(request.repositoryUrl, path, connectionId))
  }
  enter('registering')
  const project = { id, path, name, initGitRepository: request.mode === 'pick' && request.initGitRepository }
  return connectionId === undefined
    ? rpc.projects.createLocalProject(project)
    : rpc.projects.createSshProject({ ...project, connectionId })
}

/** Returns the address to clone it from. */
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

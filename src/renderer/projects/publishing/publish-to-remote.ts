import { DEFAULT_REMOTE_NAME, findLocalBranch } from '#shared/git.ts'
import { githubCloneUrl } from '#shared/github-repository.ts'
import { ok } from '#shared/result.ts'

import { rpc } from '../../core/rpc/index.ts'
import type { RepositoryStore } from '../../stores/repository/index.ts'

export type NewRemote =
  | { kind: 'create'; name: string; owner: string; isPrivate: boolean }
  | { kind: 'link'; url: string }

/** The steps that have succeeded, so that a retry continues from there. */
export interface Progress {
  /** The repositories that were created, keyed by what was requested. */
  repositories: Map<string, string>
  /** The current address of the remote. */
  remoteUrl?: string
  /** The branches that this remote lacked at first. */
  branches?: string[]
}

interface Target {
  projectId: string
  workspaceId: string
  branchName: string
  sourceBranch?: string
  repository: RepositoryStore | undefined
}

/** Adds the first remote to a project and pushes the branch to it. Rejects with a message for the person. */
export async function publishToRemote(target: Target, remote: NewRemote, progress: Progress): Promise<void> {
  const { projectId, workspaceId, repository } = target
  const url = remote.kind === 'link' ? remote.url : await createRepository(remote, progress)
  const name = (await repository?.findConfiguredRemote())?.name ?? DEFAULT_REMOTE_NAME
  if (progress.remoteUrl !== url) {
    // A wrong address would stay in the repository. A repository that was just created keeps its remote, because its
    // name can't be taken twice.
    const reached = remote.kind === 'link' ? await rpc.repository.checkAddress(projectId, url) : ok()
    if (!reached.success) throw new Error(`Failed to reach this address: ${reached.error.message}`)
    const added = await rpc.repository.addRemote(projectId, name, url, progress.remoteUrl !== undefined)
    if (!added.success) throw new Error(`Failed to add remote: ${added.error.message}`)
    progress.remoteUrl = url
    progress.branches = undefined
  }
  const fetched = await rpc.repository.fetch(projectId)
  if (!fetched.success) throw new Error(`Failed to fetch remote: ${fetched.error.message}`)
  progress.branches ??= await listMissing(target, name)
  for (const branch of progress.branches) {
    const published = await rpc.git.publishBranch(projectId, workspaceId, branch, name)
    repository?.refresh()
    if (published.success) continue
    if (published.error.type === 'rejected') {
      throw new Error(
        'Remote already has commits. Linking succeeded, but integrating histories must be resolved manually.',
      )
    }
    throw new Error(`Failed to publish branch: ${published.error.message}`)
  }
}

/**
 * The branches to push, in this order. A remote without branches also needs those into which the task can be merged, and
 * GitHub takes the first one for the default branch.
 */
async function listMissing({ projectId, branchName, sourceBranch, repository }: Target, remote: string) {
  const { remoteBranches } = await rpc.repository.getRemoteBranches(projectId)
  if (!repository || remoteBranches.some(branch => branch.remote.name === remote)) return [branchName]
  await repository.localData.ensure()
  const bases = [repository.defaultBranch?.branch, sourceBranch].flatMap(name => name ?? [])
  const isHere = (name: string) => findLocalBranch(repository.localBranches, name) !== undefined
  return [...new Set([...bases.filter(isHere), branchName])]
}

async function createRepository(request: NewRemote & { kind: 'create' }, progress: Progress): Promise<string> {
  const { name, owner, isPrivate } = request
  const key = `${owner}/${name}`
  const known = progress.repositories.get(key)
  if (known) return known
  const created = await rpc.github.createRepository({ name, owner, isPrivate })
  if (!created.success) throw new Error(created.error || 'Failed to create repository')
  const url = githubCloneUrl(created.nameWithOwner)
  progress.repositories.set(key, url)
  return url
}

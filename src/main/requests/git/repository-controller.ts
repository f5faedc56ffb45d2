import { gitRefChangedChannel } from '#shared/events.ts'
import type { FetchError, FetchPrError, RenameBranchError } from '#shared/git.ts'
import { err, ok, type Failure, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { events } from '../../core/events/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { gitWatcherRegistry } from '../../workspace/git-watcher/index.ts'
import { explain, type PullRequestSource } from '../../workspace/git/index.ts'
import { projectManager } from '../../workspace/projects/index.ts'
import type { GitRepositoryService } from '../../workspace/repository/index.ts'
import { resolveWorkspace } from '../../workspace/workspaces/index.ts'

type NotFound = Failure<'not_found'>

const NOT_OPEN: NotFound = { type: 'not_found', message: 'The project is not open.' }

/** The window's requests for a project's repository as a whole. */
export const repositoryController = createRPCController({
  getBranches: async (projectId: string) => resolveRepository(projectId).getBranchesPayload(),
  getLocalBranches: async (projectId: string, workspaceId?: string) =>
    resolveRepository(projectId, workspaceId).getLocalBranchesPayload(),
  getRemoteBranches: async (projectId: string, workspaceId?: string) =>
    resolveRepository(projectId, workspaceId).getRemoteBranchesPayload(),
  getRemotes: async (projectId: string) => resolveRepository(projectId).getRemotes(),

  /** With `isKnown` the remote exists already, and only gets this address. */
  async addRemote(
    projectId: string,
    name: string,
    url: string,
    isKnown = false,
  ): Promise<Result<undefined, NotFound | Failure<'git_error'>>> {
    const project = projectManager.getProject(projectId)
    if (!project) return err(NOT_OPEN)
    try {
      await (isKnown ? project.repository.setRemoteUrl(name, url) : project.repository.addRemote(name, url))
      gitWatcherRegistry.noteConfigChange(projectId)
      return ok()
    } catch (error) {
      return err({ type: 'git_error', message: explain(error) })
    }
  },

  /** Asks whether there is a repository at an address, before it becomes a remote. */
  async checkAddress(projectId: string, url: string): Promise<Result<undefined, NotFound | Failure<'git_error'>>> {
    const repository = projectManager.getProject(projectId)?.repository
    if (!repository) return err(NOT_OPEN)
    try {
      await repository.checkAddress(url)
      return ok()
    } catch (error) {
      return err({ type: 'git_error', message: explain(error) })
    }
  },

  async renameBranch(
    projectId: string,
    oldBranch: string,
    newBranch: string,
  ): Promise<Result<{ remotePushed: boolean }, NotFound | RenameBranchError>> {
    const repository = projectManager.getProject(projectId)?.repository
    if (!repository) return err(NOT_OPEN)
    const renamed = await repository.renameBranch(oldBranch, newBranch)
    return renamed.success ? repository.renameOnRemote(oldBranch, newBranch) : renamed
  },

  async fetch(projectId: string, workspaceId?: string): Promise<Result<undefined, NotFound | FetchError>> {
    const project = projectManager.getProject(projectId)
    if (!project) return err(NOT_OPEN)
    const workspace = workspaceId === undefined ? null : resolveWorkspace(workspaceId)
    const result = await (workspace?.fetchService ?? project).fetch()
    telemetryService.capture('vcs_fetch', {
      success: result.success,
      project_id: projectId,
      ...(!result.success && { error_type: result.error.type }),
    })
    if (result.success && workspaceId !== undefined) {
      events.emit(gitRefChangedChannel, { projectId, workspaceId, kind: 'remote-refs' })
    }
    return result
  },

  /** Fetches the commits of a pull request without changing any branch. */
  async fetchPullRequest(
    projectId: string,
    workspaceId: string | undefined,
    source: Omit<PullRequestSource, 'remote'>,
  ): Promise<Result<undefined, NotFound | FetchPrError>> {
    if (!projectManager.getProject(projectId)) return err(NOT_OPEN)
    return resolveRepository(projectId, workspaceId).fetchPullRequest(source)
  },

  /** Creates or updates a local branch with the pull request's commits. */
  async fetchPrForReview(
    projectId: string,
    prNumber: number,
    headRefName: string,
    headRepositoryUrl: string,
    isFork: boolean,
  ): Promise<Result<{ localBranch: string }, NotFound | FetchPrError>> {
    const project = projectManager.getProject(projectId)
    if (!project) return err(NOT_OPEN)
    const result = await project.repository.fetchPrForReview(prNumber, headRefName, headRepositoryUrl, isFork)
    return result.success ? ok({ localBranch: result.data.localBranch }) : result
  },
})

/** A task on a machine of its own has its own repository; the others share the project's. */
function resolveRepository(projectId: string, workspaceId?: string): GitRepositoryService {
  const project = projectManager.getProject(projectId)
  if (!project) throw new Error(NOT_OPEN.message)
  const workspace = workspaceId === undefined ? null : resolveWorkspace(workspaceId)
  return workspace?.repository ?? project.repository
}

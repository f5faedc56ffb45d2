import { errorMessage } from '#shared/error-message.ts'
import type {
  CreatePullRequestParams,
  InvalidRepository,
  MergePullRequestOptions,
  PullRequest,
  PullRequestFailure,
  PullRequestFile,
  PullRequestFilterOptions,
  PullRequestListOptions,
  RemoteNotReady,
} from '#shared/pull-requests.ts'
import { err, ok, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { all, db, first } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { prQueryService } from './query-service.ts'

/** Answers what waits for the connection to GitHub. */
const notConnected = async <Type extends string>(type: Type) => err({ type, message: 'GitHub is not connected' })

export const pullRequestController = createRPCController({
  /** `totalCount` is the length of this page. */
  async listPullRequests(
    projectId: string,
    options?: PullRequestListOptions,
  ): Promise<Result<{ prs: PullRequest[]; totalCount: number }, PullRequestFailure<'list_failed'>>> {
    return attempt('list_failed', 'Failed to list pull requests:', async () => {
      const prs = prQueryService.listPullRequests(projectId, options)
      return ok({ prs, totalCount: prs.length })
    })
  },

  async getFilterOptions(
    projectId: string,
  ): Promise<Result<PullRequestFilterOptions, PullRequestFailure<'filter_options_failed'>>> {
    return attempt('filter_options_failed', 'Failed to get PR filter options:', async () =>
      ok(prQueryService.getFilterOptions(projectId)),
    )
  },

  async getPullRequestsForTask(
    projectId: string,
    taskId: string,
  ): Promise<
    Result<{ prs: PullRequest[]; taskBranch: string | null }, PullRequestFailure<'task_pull_requests_failed'>>
  > {
    return attempt('task_pull_requests_failed', 'Failed to get pull requests for task:', async () => {
      const remote = await prQueryService.getProjectRemoteInfo(projectId)
      const task = first(db.selectFrom('tasks').select('task_branch').where('id', '=', taskId))
      const taskBranch = task?.task_branch
      if (remote.status !== 'ready' || !taskBranch) return ok({ prs: [], taskBranch: null })
      const requests = await prQueryService.getRequestsOfBranches(projectId, [taskBranch], remote.repositoryUrl)
      return ok({ prs: requests.get(taskBranch) ?? [], taskBranch })
    })
  },

  /** Of all tasks of a project, by their ids: asked for one by one, each would have git look for the remote. */
  async getPullRequestsForTasks(
    projectId: string,
  ): Promise<Result<Record<string, PullRequest[]>, PullRequestFailure<'task_pull_requests_failed'>>> {
    return attempt('task_pull_requests_failed', 'Failed to get pull requests for tasks:', async () => {
      const remote = await prQueryService.getProjectRemoteInfo(projectId)
      if (remote.status !== 'ready') return ok({})
      const rows = db.selectFrom('tasks').select(['id', 'task_branch']).where('project_id', '=', projectId)
      const tasks = all(rows).flatMap(({ id, task_branch }) => (task_branch === null ? [] : [{ id, task_branch }]))
      const branches = [...new Set(tasks.map(task => task.task_branch))]
      const requests = await prQueryService.getRequestsOfBranches(projectId, branches, remote.repositoryUrl)
      return ok(Object.fromEntries(tasks.map(({ id, task_branch }) => [id, requests.get(task_branch) ?? []])))
    })
  },

  async forceFullSyncPullRequests(
    _projectId: string,
  ): Promise<Result<undefined, RemoteNotReady | PullRequestFailure<'sync_failed'>>> {
    return notConnected('sync_failed')
  },

  async syncPullRequests(
    _projectId: string,
  ): Promise<Result<undefined, RemoteNotReady | PullRequestFailure<'sync_failed'>>> {
    return notConnected('sync_failed')
  },

  async refreshPullRequest(
    _repositoryUrl: string,
    _number: number,
  ): Promise<Result<{ pr: PullRequest | null }, PullRequestFailure<'refresh_failed'>>> {
    return notConnected('refresh_failed')
  },

  async syncChecks(
    _pullRequestUrl: string,
    _headRefOid: string,
  ): Promise<Result<{ hasRunning: boolean }, PullRequestFailure<'checks_failed'>>> {
    return notConnected('checks_failed')
  },

  async cancelSync(_repositoryUrl: string): Promise<Result<undefined, never>> {
    return ok()
  },

  async createPullRequest(
    _params: CreatePullRequestParams,
  ): Promise<Result<{ url: string; number: number }, InvalidRepository | PullRequestFailure<'create_failed'>>> {
    return notConnected('create_failed')
  },

  async mergePullRequest(
    _repositoryUrl: string,
    _number: number,
    _options: MergePullRequestOptions,
  ): Promise<Result<{ sha: string | null; merged: boolean }, InvalidRepository | PullRequestFailure<'merge_failed'>>> {
    return notConnected('merge_failed')
  },

  async markReadyForReview(
    _repositoryUrl: string,
    _number: number,
  ): Promise<Result<undefined, InvalidRepository | PullRequestFailure<'mark_ready_failed'>>> {
    return notConnected('mark_ready_failed')
  },

  async getPullRequestFiles(
    _repositoryUrl: string,
    _number: number,
  ): Promise<Result<{ files: PullRequestFile[] }, InvalidRepository | PullRequestFailure<'files_failed'>>> {
    return notConnected('files_failed')
  },
})

async function attempt<Type extends string, Answer>(
  type: Type,
  failure: string,
  work: () => Promise<Answer>,
): Promise<Answer | { success: false; error: PullRequestFailure<Type> }> {
  try {
    return await work()
  } catch (error) {
    log.error(failure, error)
    return err({ type, message: errorMessage(error) })
  }
}

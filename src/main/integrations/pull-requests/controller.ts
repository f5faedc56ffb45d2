/*
 * Offers the pull request functions to the window as remote calls. Lists come from the query
 * service, while syncs and refreshes go to the sync engine. Changes are made on GitHub first, then
 * noted in the engine so that they show at once, and then read again in the background. Except for
 * `cancelSync`, the calls run inside `attempt`, which turns whatever is thrown into a typed
 * failure, so callers check `success` and need no catch.
 */
import type {
  CreatePullRequestParams,
  InvalidRepository,
  MergePullRequestOptions,
  PullRequest,
  PullRequestFile,
  PullRequestFilterOptions,
  PullRequestListOptions,
  RemoteNotReady,
  TaskPullRequests,
} from '#shared/pull-requests.ts'
import { err, ok, type Failure, type Result } from '#shared/result.ts'
import { createRPCController } from '#shared/rpc.ts'

import { log } from '../../core/log/index.ts'
import { telemetryService } from '../../core/telemetry/index.ts'
import { findTask, getTasks } from '../../workspace/tasks/index.ts'
import { githubMessage } from '../github/index.ts'
import { createPullRequest, getPullRequestFiles, markReadyForReview, mergePullRequest } from './mutations.ts'
import { prQueryService } from './query-service.ts'
import { prSyncEngine } from './sync-engine.ts'

export const pullRequestController = createRPCController({
  /** `totalCount` is only the length of this page. */
  async listPullRequests(
    projectId: string,
    options?: PullRequestListOptions,
  ): Promise<Result<{ prs: PullRequest[]; totalCount: number }, Failure<'list_failed'>>> {
    return attempt('list_failed', 'Failed to list pull requests:', async () => {
      const prs = prQueryService.listPullRequests(projectId, options)
      return ok({ prs, totalCount: prs.length })
    })
  },

  async getFilterOptions(
    projectId: string,
  ): Promise<Result<PullRequestFilterOptions, Failure<'filter_options_failed'>>> {
    return attempt('filter_options_failed', 'Failed to get PR filter options:', async () =>
      ok(prQueryService.getFilterOptions(projectId)),
    )
  },

  async getPullRequestsForTask(
    projectId: string,
    taskId: string,
  ): Promise<Result<{ prs: PullRequest[]; taskBranch: string | null }, Failure<'task_pull_requests_failed'>>> {
    return attempt('task_pull_requests_failed', 'Failed to get pull requests for task:', async () => {
      const remote = await prQueryService.getProjectRemoteInfo(projectId)
      const task = findTask(taskId)
      // A project without a GitHub remote or a task without a branch is no failure: it simply has
      // no requests.
      if (remote.status !== 'ready' || !task?.checkedOutBranch) return ok({ prs: [], taskBranch: null })
      const requests = await prQueryService.getRequestsOfTasks(projectId, [task], remote.repositoryUrl)
      return ok({ prs: requests.get(taskId) ?? [], taskBranch: task.checkedOutBranch })
    })
  },

  /** For all tasks of a project in one request, since each request runs git to find the remote. */
  async getPullRequestsForTasks(
    projectId: string,
  ): Promise<Result<TaskPullRequests, Failure<'task_pull_requests_failed'>>> {
    return attempt('task_pull_requests_failed', 'Failed to get pull requests for tasks:', async () => {
      const remote = await prQueryService.getProjectRemoteInfo(projectId)
      // Read before the remote is checked, since the rule is part of the answer even when there is
      // no repository.
      const rule = await prQueryService.getRequestRule(projectId)
      if (remote.status !== 'ready') return ok({ repositoryUrl: null, rule, byTask: {} })
      const { repositoryUrl } = remote
      // Requests are found by branch, so tasks without one are left out and may have no entry in
      // `byTask`.
      const tasks = getTasks(projectId).filter(({ checkedOutBranch }) => checkedOutBranch !== undefined)
      const requests = await prQueryService.getRequestsOfTasks(projectId, tasks, repositoryUrl)
      return ok({ repositoryUrl, rule, byTask: Object.fromEntries(requests) })
    })
  },

  async forceFullSyncPullRequests(
    projectId: string,
  ): Promise<Result<undefined, RemoteNotReady | Failure<'sync_failed'>>> {
    // Success means that the sync was started. `start` returns nothing to wait for, so a later
    // failure of the sync does not show up in this result.
    return attempt('sync_failed', 'Failed to force full sync:', () =>
      startSync(projectId, url => prSyncEngine.forceFullSync(url)),
    )
  },

  async syncPullRequests(projectId: string): Promise<Result<undefined, RemoteNotReady | Failure<'sync_failed'>>> {
    return attempt('sync_failed', 'Failed to trigger sync:', () => startSync(projectId, url => prSyncEngine.sync(url)))
  },

  async refreshPullRequest(
    repositoryUrl: string,
    number: number,
  ): Promise<Result<{ pr: PullRequest | null }, Failure<'refresh_failed'>>> {
    // `pr` is null when the engine has nothing to return, for example when GitHub is not
    // connected.
    return attempt('refresh_failed', 'Failed to refresh pull request:', async () =>
      ok({ pr: await prSyncEngine.syncSingle(repositoryUrl, number) }),
    )
  },

  async syncChecks(
    pullRequestUrl: string,
    headRefOid: string,
  ): Promise<Result<{ hasRunning: boolean }, Failure<'checks_failed'>>> {
    return attempt('checks_failed', 'Failed to sync checks:', async () =>
      ok({ hasRunning: await prSyncEngine.syncChecks(pullRequestUrl, headRefOid) }),
    )
  },

  cancelSync(repositoryUrl: string): Result<undefined, never> {
    prSyncEngine.cancel(repositoryUrl)
    return ok()
  },

  async createPullRequest(
    params: CreatePullRequestParams,
  ): Promise<Result<{ url: string; number: number }, InvalidRepository | Failure<'create_failed'>>> {
    return attempt('create_failed', 'Failed to create pull request:', async () => {
      try {
        const result = await createPullRequest(params)
        // An invalid repository leaves here, before any telemetry or sync.
        if (!result.success) return result
        const { url, number } = result.data
        // Noted before the new read starts, so the window can show the request without waiting for
        // that read.
        prSyncEngine.noteCreation(params.repositoryUrl, result.data)
        void prSyncEngine.syncChanged(params.repositoryUrl, number)
        telemetryService.capture('pr_created', { is_draft: params.draft })
        return ok({ url, number })
      } catch (error) {
        // Only the kind of error is reported, such as "HttpError". Its message can contain branch
        // names.
        const error_type = error instanceof Error ? error.name || 'error' : 'unknown_error'
        telemetryService.capture('pr_creation_failed', { error_type })
        // GitHub may have created it without an answer, or has one of the same branch.
        prSyncEngine.sync(params.repositoryUrl)
        // Thrown on so that `attempt` logs it and answers with `create_failed`.
        throw error
      }
    })
  },

  async mergePullRequest(
    repositoryUrl: string,
    number: number,
    options: MergePullRequestOptions,
  ): Promise<Result<{ sha: string | null; merged: boolean }, InvalidRepository | Failure<'merge_failed'>>> {
    return attempt('merge_failed', 'Failed to merge pull request:', () =>
      change(repositoryUrl, number, async () => {
        const result = await mergePullRequest(repositoryUrl, number, options)
        // Runs inside `change`, so the merge is noted before the new read begins. An answer with
        // `merged` false changes nothing in the window by itself.
        if (result.success && result.data.merged) prSyncEngine.noteMerge(repositoryUrl, number)
        return result
      }),
    )
  },

  async markReadyForReview(
    repositoryUrl: string,
    number: number,
  ): Promise<Result<undefined, InvalidRepository | Failure<'mark_ready_failed'>>> {
    return attempt('mark_ready_failed', 'Failed to mark pull request ready for review:', () =>
      change(repositoryUrl, number, async () => {
        const result = await markReadyForReview(repositoryUrl, number)
        if (!result.success) return result
        // GitHub's own time of the change goes along with the note. The caller gets no data, only
        // the success.
        prSyncEngine.noteReady(repositoryUrl, number, result.data.updatedAt)
        return ok()
      }),
    )
  },

  async getPullRequestFiles(
    repositoryUrl: string,
    number: number,
  ): Promise<Result<{ files: PullRequestFile[] }, InvalidRepository | Failure<'files_failed'>>> {
    return attempt('files_failed', 'Failed to get pull request files:', () =>
      getPullRequestFiles(repositoryUrl, number),
    )
  },
})

/**
 * The record type demands a sentence for each status, so a new one does not compile until it has
 * its text here.
 */
const NOT_READY: Record<RemoteNotReady['status'], string> = {
  no_remote: 'The project is not open or has no remote.',
  unsupported_remote: 'The remote of the project is not on GitHub.',
}

async function startSync(
  projectId: string,
  start: (repositoryUrl: string) => void,
): Promise<Result<undefined, RemoteNotReady>> {
  const remote = await prQueryService.getProjectRemoteInfo(projectId)
  // Returned and not thrown, so `attempt` passes it on with its own type instead of logging it as
  // `sync_failed`.
  if (remote.status !== 'ready')
    return err({ type: 'remote_not_ready', status: remote.status, message: NOT_READY[remote.status] })
  start(remote.repositoryUrl)
  return ok()
}

/**
 * Reads the pull request again after failures too: if the window has an outdated head commit, the next try would fail
 * as well.
 */
async function change<T>(repositoryUrl: string, number: number, work: () => Promise<T>): Promise<T> {
  try {
    // The `await` matters: without it, `finally` would start the new read while the change is
    // still under way.
    return await work()
  } finally {
    // Not waited for, so the caller gets the result of the change without the delay of the read.
    void prSyncEngine.syncChanged(repositoryUrl, number)
  }
}

async function attempt<Type extends string, Answer>(
  type: Type,
  failure: string,
  work: () => Promise<Answer>,
): Promise<Answer | { success: false; error: Failure<Type> }> {
  try {
    // Without `await`, a rejected promise would get past the catch below. Results with `success:
    // false` are ordinary answers and pass through unlogged.
    return await work()
  } catch (error) {
    const message = githubMessage(error)
    // Logs the message alone and not the error object, which could bring details of the request
    // into the log.
    log.error(failure, message)
    return err({ type, message })
  }
}

/*
 * Answers questions about pull requests from the local database: filtered pages, a single request
 * by number, the requests of given tasks, and the choices for filters. Each query first settles
 * which repository addresses count, either from the caller or from the project's remotes, then
 * selects rows of `pull_requests` by `repository_url`. Where whole pull requests are returned,
 * `fetchRelated` turns those rows into complete objects. The class keeps no state, so its methods
 * can be called in any order.
 */
import { type Expression, type SqlBool } from 'kysely'

import { parseGitHubRepository } from '#shared/github-repository.ts'
import {
  isRequestOfTask,
  type ProjectRemoteInfo,
  type PullRequest,
  type PullRequestFilterOptions,
  type PullRequestListOptions,
  type RequestRule,
} from '#shared/pull-requests.ts'
import type { Task } from '#shared/tasks.ts'

import { all, db } from '../../core/db/index.ts'
import { projectManager } from '../../workspace/projects/index.ts'
import { dbRowToUserRow, fetchRelated } from './records.ts'

const PAGE_SIZE = 50

/** The part of a task that decides which pull requests belong to it. */
type TaskOnBranch = Pick<Task, 'id' | 'checkedOutBranch' | 'pullRequest' | 'isStrangers'>

/** Reads the stored copies of pull requests, so that no list waits for GitHub. */
export class PrQueryService {
  /**
   * A given `repositoryUrl` replaces the project's remotes, and `projectId` then plays no part.
   * Different filters must all match, while one filter with several values needs just one of them.
   * With the default limit, an offset of 50 returns the 51st to the 100th match.
   */
  listPullRequests(projectId: string, options: PullRequestListOptions = {}): PullRequest[] {
    const { repositoryUrl, filters = {}, sort, limit = PAGE_SIZE, offset = 0 } = options
    const repositories = repositoryUrl ? [repositoryUrl] : this.#repositoriesOf(projectId)
    if (repositories.length === 0) return []

    const { status = 'all', authorUserIds = [], labelNames = [], assigneeUserIds = [] } = filters
    const searched = options.searchQuery?.trim() ?? ''
    const rows = db
      .selectFrom('pull_requests')
      .selectAll()
      .where('repository_url', 'in', repositories)
      .where(({ and, or, eb, exists, selectFrom }) => {
        // Unset filters add nothing here. If the list stays empty, Kysely's `and` gives a
        // condition that is true for every row, so only the repository restricts the result.
        const conditions: Expression<SqlBool>[] = []
        if (status === 'not-open') conditions.push(eb('status', 'in', ['closed', 'merged']))
        else if (status !== 'all') conditions.push(eb('status', '=', status))
        if (authorUserIds.length > 0) conditions.push(eb('author_user_id', 'in', authorUserIds))
        // `exists` keeps one row per pull request. With a join, a request that carries two of the
        // wanted labels would come back twice and use up two places of the page.
        if (labelNames.length > 0) {
          const labels = selectFrom('pull_request_labels').select('name').where('name', 'in', labelNames)
          conditions.push(exists(labels.whereRef('pull_request_id', '=', 'pull_requests.url')))
        }
        if (assigneeUserIds.length > 0) {
          const assignees = selectFrom('pull_request_assignees')
            .select('user_id')
            .where('user_id', 'in', assigneeUserIds)
          conditions.push(exists(assignees.whereRef('pull_request_url', '=', 'pull_requests.url')))
        }
        // The text may occur anywhere in one of the three columns. Searching for "#12" finds the
        // identifiers "#12" and "#123", as well as a title that mentions "#12".
        if (searched !== '') {
          const columns = ['title', 'identifier', 'head_ref_name'] as const
          conditions.push(or(columns.map(column => eb(column, 'like', `%${searched}%`))))
        }
        return and(conditions)
      })
    // Any sort other than the two named ones, including none, lists the most recently created
    // first.
    const column = sort === 'recently-updated' ? 'pull_request_updated_at' : 'pull_request_created_at'
    const direction = sort === 'oldest' ? 'asc' : 'desc'
    // Without the second key, rows with the same time could appear on two pages, or on none.
    return fetchRelated(all(rows.orderBy(column, direction).orderBy('url', direction).limit(limit).offset(offset)))
  }

  /** The pull request with this number in the project's repository. */
  async getPullRequest(projectId: string, number: number): Promise<PullRequest | undefined> {
    // Only the project's selected remote is searched here, whereas `listPullRequests` covers all
    // its stored remotes. A project without a usable GitHub remote gives undefined, just like an
    // unknown number.
    const remote = await this.getProjectRemoteInfo(projectId)
    if (remote.status !== 'ready') return undefined
    const ofRepository = db.selectFrom('pull_requests').selectAll().where('repository_url', '=', remote.repositoryUrl)
    return fetchRelated(all(ofRepository.where('identifier', '=', `#${number}`)))[0]
  }

  /** The pull requests of each of these tasks, in this repository. Tasks without any are left out. */
  async getRequestsOfTasks(
    projectId: string,
    tasks: readonly TaskOnBranch[],
    repositoryUrl: string,
  ): Promise<Map<string, PullRequest[]>> {
    const rule = await this.getRequestRule(projectId)
    // Returning an empty array from `flatMap` drops the tasks that have no branch checked out.
    const branches = tasks.flatMap(({ checkedOutBranch }) => checkedOutBranch ?? [])
    const identifiers = tasks.flatMap(({ pullRequest }) => (pullRequest === undefined ? [] : `#${pullRequest}`))
    // One query fetches the candidates for all tasks together. It is deliberately broad: a row can
    // match the branch of one task and the number of another, so `isRequestOfTask` decides below
    // for each task separately. The same request may end up with several tasks.
    const candidates = db
      .selectFrom('pull_requests')
      .selectAll()
      .where('repository_url', '=', repositoryUrl)
      .where(({ or, eb }) => or([eb('head_ref_name', 'in', branches), eb('identifier', 'in', identifiers)]))
    const requests = fetchRelated(all(candidates))
    const byTask = tasks.map(task => {
      const found = requests.filter(request => isRequestOfTask(request, task, rule))
      // The first open one is shown as the task's own.
      const isReviewed = ({ identifier }: PullRequest) => Number(identifier === `#${task.pullRequest}`)
      // Moves the request whose number the task names to the front. The sort is stable, so the
      // others keep their order: for a task with number 7, "#5", "#7", "#9" become "#7", "#5",
      // "#9".
      return [task.id, found.toSorted((a, b) => isReviewed(b) - isReviewed(a))] as const
    })
    return new Map(byTask.filter(([, found]) => found.length > 0))
  }

  /** Whom and what a project's pull requests can be filtered by. */
  getFilterOptions(projectId: string): PullRequestFilterOptions {
    const repositories = this.#repositoriesOf(projectId)
    if (repositories.length === 0) return { authors: [], labels: [], assignees: [] }
    // Kysely's builders are immutable, so this base can be extended several times below. Each
    // `select` on it makes a separate subquery, which the database evaluates without the addresses
    // passing through here.
    const requests = db.selectFrom('pull_requests').where('repository_url', 'in', repositories)
    const users = db.selectFrom('pull_request_users').selectAll()
    const authorIds = requests.select('author_user_id')
    const assigneeIds = db
      .selectFrom('pull_request_assignees')
      .select('user_id')
      .where('pull_request_url', 'in', requests.select('url'))
    // `distinct` applies to the pair of name and colour. A label used alike on many requests is
    // offered once, but one stored with two colours appears twice.
    const labels = db.selectFrom('pull_request_labels').select(['name', 'color']).distinct()
    return {
      authors: all(users.where('user_id', 'in', authorIds)).map(dbRowToUserRow),
      labels: all(labels.where('pull_request_id', 'in', requests.select('url'))),
      assignees: all(users.where('user_id', 'in', assigneeIds)).map(dbRowToUserRow),
    }
  }

  /**
   * For a project that the manager doesn't know, the default branch is undefined, while the
   * repositories still come from the database.
   */
  async getRequestRule(projectId: string): Promise<RequestRule> {
    const defaultBranch = await projectManager.getProject(projectId)?.settings.getDefaultBranch()
    return { defaultBranch, ownRepositories: this.#repositoriesOf(projectId) }
  }

  /**
   * An unknown project counts as having no remote. If there is a remote but
   * `parseGitHubRepository` can't read its address, the status is `unsupported_remote`. Otherwise
   * the parsed address is returned, not the raw one, and `getPullRequest` compares it with
   * `repository_url`.
   */
  async getProjectRemoteInfo(projectId: string): Promise<ProjectRemoteInfo> {
    const state = await projectManager.getProject(projectId)?.getRemoteState()
    if (!state?.hasRemote) return { status: 'no_remote' }
    const repository = parseGitHubRepository(state.selectedRemoteUrl ?? '')
    return repository ? { status: 'ready', repositoryUrl: repository.repositoryUrl } : { status: 'unsupported_remote' }
  }

  /**
   * These addresses are compared with `repository_url` as they are, so both tables must spell them
   * the same way. Callers that query with the list return early when it is empty.
   */
  #repositoriesOf(projectId: string): string[] {
    const remotes = db.selectFrom('project_remotes').select('remote_url').where('project_id', '=', projectId)
    return all(remotes).map(remote => remote.remote_url)
  }
}

export const prQueryService = new PrQueryService()

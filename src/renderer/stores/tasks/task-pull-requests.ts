import { compareStructural, reaction, runInAction } from 'mobx'

import {
  gitRefChangedChannel,
  prSyncProgressChannel,
  prUpdatedChannel,
  taskBranchChangedChannel,
} from '#shared/events.ts'
import { isRequestOfTask, type PullRequest, type TaskPullRequests } from '#shared/pull-requests.ts'
import type { Task } from '#shared/tasks.ts'

import { Resource } from '../../core/resource/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { onHostConnected } from '../../core/ssh-connections/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'

/** Git also writes its configuration file when a branch is created. */
const DEBOUNCE_MS = 500

/** Keeps the pull requests of a project's tasks in sync with the database. */
export class TaskPullRequestsStore {
  readonly #projectId: string
  readonly #listTasks: () => Task[]
  readonly #answer: Resource<Omit<TaskPullRequests, 'byTask'>>
  readonly #stopListening: () => void

  constructor(projectId: string, settingsStore: ProjectSettingsStore, listTasks: () => Task[]) {
    this.#projectId = projectId
    this.#listTasks = listTasks
    const reload = { kind: 'event', onEvent: 'reload', debounceMs: DEBOUNCE_MS } as const
    this.#answer = new Resource(
      () => this.#read(),
      [
        { ...reload, subscribe: this.#onSyncDone },
        // The project's remotes, or its choice of one, may have changed.
        { ...reload, subscribe: this.#onRemotesChanged },
        { ...reload, subscribe: this.#onBranchChanged },
        { ...reload, subscribe: onHostConnected },
        {
          ...reload,
          // The first load of the settings is not a change.
          subscribe: changed =>
            reaction(
              () => settingsStore.settingsData.lastUpdatedAt,
              (_, before) => before && changed(),
            ),
        },
      ],
    )
    this.#stopListening = events.on(prUpdatedChannel, ({ prs }) => this.#takeOver(prs))
  }

  /** Call this when the tasks have loaded. */
  start(): void {
    this.#answer.start()
  }

  dispose(): void {
    this.#stopListening()
    this.#answer.dispose()
  }

  async #read(): Promise<Omit<TaskPullRequests, 'byTask'>> {
    const result = await rpc.pullRequests.getPullRequestsForTasks(this.#projectId)
    if (!result.success) throw new Error(result.error.message)
    const { byTask, ...codeHost } = result.data
    runInAction(() => {
      for (const task of this.#listTasks()) {
        const prs = byTask[task.id] ?? []
        // Compared first, because each assignment renders the task's row again and most change nothing.
        if (!compareStructural(task.prs, prs)) task.prs = prs
      }
    })
    return codeHost
  }

  /** Adds pull requests that were just stored. */
  #takeOver(prs: PullRequest[]): void {
    if (!this.#answer.data) return
    const { repositoryUrl, rule } = this.#answer.data
    const ours = prs.filter(pr => pr.repositoryUrl === repositoryUrl)
    if (ours.length === 0) return
    runInAction(() => {
      for (const task of this.#listTasks()) {
        const news = ours.filter(pr => isRequestOfTask(pr, task, rule))
        if (news.length === 0) continue
        // A pull request that is already in the list keeps its position.
        const byUrl = new Map([...task.prs, ...news].map(pr => [pr.url, pr]))
        task.prs = [...byUrl.values()]
      }
    })
  }

  readonly #onSyncDone = (done: () => void) =>
    events.on(prSyncProgressChannel, ({ kind, status, remoteUrl }) => {
      // A single pull request is reported by `pr:updated` instead.
      if (kind !== 'single' && status === 'done' && remoteUrl === this.#answer.data?.repositoryUrl) done()
    })

  readonly #onBranchChanged = (changed: () => void) =>
    events.on(taskBranchChangedChannel, ({ taskId, checkedOutBranch }) => {
      const task = this.#listTasks().find(({ id }) => id === taskId)
      if (!task) return
      runInAction(() => (task.checkedOutBranch = checkedOutBranch))
      changed()
    })

  readonly #onRemotesChanged = (changed: () => void) =>
    events.on(gitRefChangedChannel, ({ projectId, kind }) => {
      if (projectId === this.#projectId && kind === 'config') changed()
    })
}

import { setTimeout as sleep } from 'node:timers/promises'

import { errorMessage } from '#shared/error-message.ts'
import type { GitRemote, ObjectRef } from '#shared/git.ts'
import { parseGitHubRepository } from '#shared/github-repository.ts'
import type { PullRequest } from '#shared/pull-requests.ts'

import { all, db, run, transaction } from '../../core/db/index.ts'
import { log } from '../../core/log/index.ts'
import { gitWatcherRegistry } from '../../workspace/git-watcher/index.ts'
import { projectEvents, projectManager } from '../../workspace/projects/index.ts'
import { findTask, getTasks, taskManager } from '../../workspace/tasks/index.ts'
import { githubConnectionService } from '../github/index.ts'
import { prQueryService } from './query-service.ts'
import { numberOf } from './store.ts'
import { prSyncEngine } from './sync-engine.ts'

const INCREMENTAL_SYNC_INTERVAL_MS = 300_000
/** Pull requests are mostly opened soon after the push, by an agent or on GitHub's page. */
const PAUSES_AFTER_PUSH_MS = [5000, 15_000, 40_000]

/** The GitHub repositories of an open project, and the timer of their syncs. */
interface Followed {
  repositoryUrls: string[]
  timer: NodeJS.Timeout | undefined
}

/** Decides when the pull requests of each open project are synced. */
export class PrSyncScheduler {
  /** Each reading of a project's remotes makes a new entry, so that an outdated reading can notice it. */
  readonly #projects = new Map<string, Followed>()
  #unsubscribes: (() => void)[] = []

  initialize(): void {
    this.#unsubscribes = [
      projectManager.on('projectOpened', projectId => this.onProjectMounted(projectId)),
      projectManager.on('projectClosed', projectId => this.onProjectUnmounted(projectId)),
      taskManager.hooks.on('task:provisioned', ({ taskId }) => this.onTaskProvisioned(taskId)),
      gitWatcherRegistry.on('ref:changed', ({ projectId, kind, changedRefs = [] }) => {
        if (kind === 'config') return this.onRemoteChanged(projectId)
        return kind === 'remote-refs' ? this.onBranchesPushed(projectId, changedRefs) : undefined
      }),
      githubConnectionService.on('tokenStored', () => this.onTokenStored()),
      projectEvents.on('project:deleting', projectId => {
        this.onProjectUnmounted(projectId)
        prSyncEngine.deleteProjectData(projectId)
      }),
    ]
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribes) unsubscribe()
    this.#unsubscribes = []
    for (const projectId of this.#projects.keys()) this.onProjectUnmounted(projectId)
    prSyncEngine.dispose()
  }

  onProjectMounted(projectId: string): Promise<void> {
    const followed = this.#projects.get(projectId) ?? { repositoryUrls: [], timer: undefined }
    return this.#follow(projectId, { ...followed })
  }

  onProjectUnmounted(projectId: string): void {
    const { repositoryUrls = [], timer } = this.#projects.get(projectId) ?? {}
    clearInterval(timer)
    this.#projects.delete(projectId)
    this.#cancelUnfollowed(repositoryUrls)
  }

  /** Called after any change of git's settings. Syncs at once, and restarts the timer. */
  async onRemoteChanged(projectId: string): Promise<void> {
    if (this.#projects.has(projectId)) await this.onProjectMounted(projectId)
  }

  /** Syncs all open projects. A sync that is already running would go on with the token before. */
  onTokenStored(): void {
    for (const url of new Set([...this.#projects.values()].flatMap(({ repositoryUrls }) => repositoryUrls))) {
      prSyncEngine.cancel(url)
      prSyncEngine.sync(url)
    }
  }

  /** Looks a few times for the pull request of a branch that an agent or the person has just pushed. */
  async onBranchesPushed(projectId: string, changedRefs: readonly ObjectRef[]): Promise<void> {
    const pushed = changedRefs.flatMap(ref => (ref.kind === 'branch' ? ref.branch.branch : []))
    for (const url of this.#projects.get(projectId)?.repositoryUrls ?? []) prSyncEngine.notePush(url, pushed)
    for (const pause of PAUSES_AFTER_PUSH_MS) {
      await sleep(pause, undefined, { ref: false })
      if (!(await this.#lacksRequest(projectId, pushed))) return
      this.#sync(projectId)
    }
  }

  /** Whether a task on one of these branches has no open pull request. */
  async #lacksRequest(projectId: string, branches: string[]): Promise<boolean> {
    const followed = this.#projects.get(projectId)
    if (!followed) return false
    const tasks = getTasks(projectId).filter(({ checkedOutBranch = '' }) => branches.includes(checkedOutBranch))
    if (tasks.length === 0) return false
    const found = await Promise.all(
      followed.repositoryUrls.map(url => prQueryService.getRequestsOfTasks(projectId, tasks, url)),
    )
    const isOpen = ({ status }: PullRequest) => status === 'open'
    return !tasks.every(({ id }) => found.some(requests => requests.get(id)?.some(isOpen)))
  }

  #sync(projectId: string): void {
    for (const url of this.#projects.get(projectId)?.repositoryUrls ?? []) prSyncEngine.sync(url)
  }

  /** Reads the task's pull request again, since the person is about to look at it. */
  async onTaskProvisioned(taskId: string): Promise<void> {
    const task = findTask(taskId)
    if (!task?.checkedOutBranch) return
    const { projectId, pullRequest } = task
    const remote = await prQueryService.getProjectRemoteInfo(projectId)
    const ofProject = remote.status === 'ready' ? [remote.repositoryUrl] : []
    // Other repositories have a pull request with the same number too.
    for (const url of pullRequest === undefined ? readRepositories(projectId) : ofProject) {
      const requests = (await prQueryService.getRequestsOfTasks(projectId, [task], url)).get(taskId) ?? []
      const current = requests.find(({ status }) => status === 'open') ?? requests[0]
      const number = numberOf(current?.identifier ?? null) ?? pullRequest
      if (number !== undefined) void prSyncEngine.syncSingle(url, number)
    }
  }

  async #follow(projectId: string, followed: Followed): Promise<void> {
    this.#projects.set(projectId, followed)
    await storeRemotes(projectId)
    if (this.#projects.get(projectId) !== followed) return
    const repositoryUrls = readRepositories(projectId)
    log.debug('PrSyncScheduler: found GitHub remotes', { projectId, repositoryUrls })
    const sync = () => this.#sync(projectId)
    clearInterval(followed.timer)
    const timer = repositoryUrls.length > 0 ? setInterval(sync, INCREMENTAL_SYNC_INTERVAL_MS) : undefined
    this.#projects.set(projectId, { repositoryUrls, timer })
    this.#cancelUnfollowed(followed.repositoryUrls)
    sync()
  }

  /** Two open projects can have the same repository: its sync goes on for the other one. */
  #cancelUnfollowed(repositoryUrls: string[]): void {
    const followed = new Set([...this.#projects.values()].flatMap(project => project.repositoryUrls))
    for (const url of repositoryUrls) if (!followed.has(url)) prSyncEngine.cancel(url)
  }
}

/** Keeps the stored remotes when git cannot list them. */
async function storeRemotes(projectId: string): Promise<void> {
  try {
    const repository = projectManager.getProject(projectId)?.repository
    if (!repository) return
    const [remotes, theirs] = await Promise.all([repository.getRemotesOrThrow(), repository.getOthersRemotes()])
    syncProjectRemotes(
      projectId,
      remotes.filter(({ name }) => !theirs.has(name)),
    )
  } catch (error) {
    log.warn('PrSyncScheduler: failed to sync project remotes', { projectId, error: errorMessage(error) })
  }
}

/** Updates the table of remotes, which tells to which projects pull requests belong. */
function syncProjectRemotes(projectId: string, remotes: readonly GitRemote[]): void {
  transaction(() => {
    run(db.deleteFrom('project_remotes').where('project_id', '=', projectId))
    for (const { name: remote_name, url } of remotes) {
      const remote_url = parseGitHubRepository(url)?.repositoryUrl ?? url
      run(db.insertInto('project_remotes').values({ project_id: projectId, remote_name, remote_url }))
    }
  })
}

/** The project's GitHub repositories. Two remotes can be the same. */
function readRepositories(projectId: string): string[] {
  const remotes = all(db.selectFrom('project_remotes').select('remote_url').where('project_id', '=', projectId))
  return [...new Set(remotes.flatMap(({ remote_url: url }) => parseGitHubRepository(url)?.repositoryUrl ?? []))]
}

export const prSyncScheduler = new PrSyncScheduler()

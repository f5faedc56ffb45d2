import { makeAutoObservable, observableShallow, runInAction } from 'mobx'

import type { Conversation } from '#shared/conversations.ts'
import { errorMessage } from '#shared/error-message.ts'
import { taskCreationWarningChannel, taskFolderLeftChannel, taskProvisionProgressChannel } from '#shared/events.ts'
import type { CreateTaskParams, Task } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import { events, rpc } from '../../core/rpc/index.ts'
import { toast, toastFailure } from '../../core/toast/index.ts'
import { withVisibleMarks } from '../../core/ui/index.ts'
import { viewStateCache } from '../../core/view-state/index.ts'
import type { ProjectSettingsStore } from '../project-settings/index.ts'
import type { SavedTaskView } from '../task-view/index.ts'
import type { TypedForTask } from './provisioned-task.ts'
import { TaskPullRequestsStore } from './task-pull-requests.ts'
import { createUnprovisionedTask, createUnregisteredTask, registeredTaskData, type TaskStore } from './task-store.ts'

export interface TaskManagerOptions {
  projectId: string
  settingsStore: ProjectSettingsStore
  /** The branch that tasks start from. */
  baseRef: string
  /** Opens the project, or rejects. A task can only be live in an open project. */
  mountProject: () => Promise<void>
}

interface LifeRequest {
  kind: 'provision' | 'teardown'
  done: Promise<void>
}

/** The tasks of a project. They are listed even while the project is closed, but live only while it is open. */
export class TaskManagerStore {
  readonly projectId: string
  readonly tasks = new Map<string, TaskStore>()
  /** While false, an empty list does not mean that there are no tasks. */
  isLoaded = false
  readonly #options: TaskManagerOptions
  #loading: Promise<void> | undefined
  /** The last request to provision or tear down each task. Results of earlier requests are ignored. */
  readonly #requests = new Map<string, LifeRequest>()
  readonly #pullRequests: TaskPullRequestsStore
  readonly #stops: (() => void)[]

  constructor(options: TaskManagerOptions) {
    this.#options = options
    this.projectId = options.projectId
    makeAutoObservable(this, { projectId: false, tasks: observableShallow }, { autoBind: true })
    this.#pullRequests = new TaskPullRequestsStore(this.projectId, options.settingsStore, () => this.#registeredTasks)
    this.#stops = [
      events.on(taskProvisionProgressChannel, ({ taskId, message }) => this.tasks.get(taskId)?.showProgress(message)),
      events.on(taskCreationWarningChannel, ({ projectId, warning }) => {
        if (projectId === this.projectId) toastFailure(warning.title, warning.message)
      }),
      events.on(taskFolderLeftChannel, ({ projectId, taskId, folder, reason }) => {
        if (projectId !== this.projectId) return
        toast({
          title: 'The folder of a deleted task is still there',
          description: `${withVisibleMarks(folder)}\n\nIt could not be removed (${reason}). Close the programs that use it and try again. That deletes everything in it.`,
          variant: 'destructive',
          action: { label: 'Try again', onClick: () => this.#removeLeftFolder(taskId) },
          isLasting: true,
        })
      }),
    ]
  }

  /**
   * Loads the tasks once. After a failure, the next call tries again. `answer` is a request for them that is already
   * running.
   */
  loadTasks(answer?: Promise<Task[]>): Promise<void> {
    this.#loading ??= this.#load(answer).catch((error: unknown) => {
      log.error('Error loading tasks', error)
      this.#loading = undefined
    })
    return this.#loading
  }

  /** Call this once the project is open, because its remotes are needed to find the pull requests. */
  followPullRequests(): void {
    this.#pullRequests.start()
  }

  /** Adds the task to the list at once, and resolves when it is live. Rejects with a message for the person. */
  async createTask(request: CreateTaskParams): Promise<void> {
    const task = this.#addPlaceholder(request)
    try {
      const result = await rpc.tasks.createTask(request)
      if (!result.success) throw new Error(result.error.message)
      runInAction(() => task.transitionToUnprovisioned(result.data.task, { phase: 'provision' }))
    } catch (error) {
      runInAction(() => task.failCreation(errorMessage(error), request))
      // The creation failed because the task was deleted in the meantime.
      if (this.tasks.get(request.id) !== task) return
      throw error
    }
    await this.provisionTask(request.id)
    const { initialConversation } = request
    // The agent is already at work, even if the person looks at it much later.
    if (initialConversation) task.provisionedTask?.conversations.connect([initialConversation.id]).catch(() => {})
  }

  /** Tries again what has failed: to create the task, or to make it live. */
  async retry(taskId: string): Promise<void> {
    const life = this.tasks.get(taskId)?.life
    await (life?.phase === 'create-error' ? this.createTask(life.request) : this.provisionTask(taskId))
  }

  /** Makes a task live. Set `isUsed` to false if the person has not asked for it. */
  async provisionTask(taskId: string, { isUsed = true } = {}): Promise<void> {
    await this.#options.mountProject()
    await this.loadTasks()
    const task = this.tasks.get(taskId)
    if (task?.life.state !== 'unprovisioned') return
    const { data } = task.life
    await this.#request(taskId, 'provision', async isLatest => {
      runInAction(() => task.transitionToUnprovisioned(data, { phase: 'provision' }))
      try {
        const [live, savedView, typed, conversations] = await Promise.all([
          rpc.tasks.provisionTask(taskId, isUsed),
          viewStateCache.find<SavedTaskView>(`task:${taskId}`),
          viewStateCache.find<TypedForTask>(`typed:task:${taskId}`),
          this.#readConversations(taskId),
        ])
        if (!isLatest()) return
        const { settingsStore, baseRef } = this.#options
        runInAction(() => {
          if (data.archivedAt) {
            task.transitionToUnprovisioned(data)
            return
          }
          if (isUsed) data.lastInteractedAt = new Date().toISOString()
          task.transitionToProvisioned(data, { ...live, savedView, typed, conversations, settingsStore, baseRef })
          task.activate()
        })
      } catch (error) {
        // It failed because the task was torn down or deleted in the meantime.
        if (!isLatest()) return
        const failure = { phase: 'provision-error', errorMessage: errorMessage(error) } as const
        runInAction(() => task.transitionToUnprovisioned(data, failure))
        throw error
      }
    })
  }

  /** Tears down a task. It stays in the list. */
  async teardownTask(taskId: string): Promise<void> {
    const task = this.tasks.get(taskId)
    if (!task) return
    await this.#request(taskId, 'teardown', async isLatest => {
      const data = registeredTaskData(task)
      const enter = (phase: 'teardown' | 'idle' | 'teardown-error') =>
        data && runInAction(() => task.transitionToUnprovisioned(data, { phase }))
      enter('teardown')
      try {
        // Even if the teardown fails, the task is no longer live in the main process.
        await rpc.tasks.teardownTask(this.projectId, taskId)
        if (isLatest()) enter('idle')
      } catch (error) {
        if (isLatest()) enter('teardown-error')
        throw error
      }
    })
  }

  async archiveTask(taskId: string): Promise<void> {
    const data = registeredTaskData(this.tasks.get(taskId))
    if (!data) return
    const set = (archivedAt: string | undefined) => runInAction(() => Object.assign(data, { archivedAt }))
    const before = data.archivedAt
    set(new Date().toISOString())
    try {
      await rpc.tasks.archiveTask(this.projectId, taskId)
    } catch (error) {
      set(before)
      throw error
    }
    this.teardownTask(taskId).catch(() => {})
  }

  async restoreTask(taskId: string): Promise<void> {
    const data = registeredTaskData(this.tasks.get(taskId))
    if (!data) return
    await rpc.tasks.restoreTask(taskId)
    runInAction(() => {
      data.archivedAt = undefined
    })
  }

  /** Also cancels a task that is still being created. */
  async deleteTask(taskId: string): Promise<void> {
    const task = this.tasks.get(taskId)
    if (!task) return
    runInAction(() => {
      this.tasks.delete(taskId)
      task.dispose()
    })
    this.#requests.delete(taskId)
    try {
      await rpc.tasks.deleteTask(this.projectId, taskId)
    } catch (error) {
      runInAction(() => {
        const data = registeredTaskData(task)
        // The task is no longer live.
        if (data) task.transitionToUnprovisioned(data)
        this.tasks.set(taskId, task)
      })
      throw error
    }
  }

  async setTaskPinned(taskId: string, isPinned: boolean): Promise<void> {
    await this.tasks.get(taskId)?.setPinned(isPinned)
  }

  /** Does not stop any running programs. */
  dispose(): void {
    for (const stop of this.#stops) stop()
    this.#pullRequests.dispose()
    this.#requests.clear()
    runInAction(() => {
      for (const task of this.tasks.values()) task.dispose()
    })
  }

  #removeLeftFolder(taskId: string): void {
    rpc.tasks
      .removeLeftFolder(this.projectId, taskId)
      .catch((error: unknown) => toastFailure('Failed to remove the folder', error))
  }

  async #load(answer = rpc.tasks.getTasks(this.projectId)): Promise<void> {
    const tasks = await answer
    runInAction(() => {
      for (const task of tasks) if (!this.tasks.has(task.id)) this.tasks.set(task.id, createUnprovisionedTask(task))
      this.isLoaded = true
    })
  }

  #addPlaceholder({ id, name, initialStatus = 'in_progress' }: CreateTaskParams): TaskStore {
    const now = new Date().toISOString()
    const times = { createdAt: now, lastInteractedAt: now, statusChangedAt: now }
    const task = createUnregisteredTask({ id, name, status: initialStatus, isPinned: false, ...times })
    runInAction(() => this.tasks.set(id, task))
    return task
  }

  /** Returns the last request if it is of the same kind. The main process handles a task's requests in order. */
  #request(taskId: string, kind: LifeRequest['kind'], send: (isLatest: () => boolean) => Promise<void>): Promise<void> {
    const last = this.#requests.get(taskId)
    if (last?.kind === kind) return last.done
    const request: LifeRequest = { kind, done: Promise.resolve() }
    const isLatest = () => this.#requests.get(taskId) === request
    this.#requests.set(taskId, request)
    request.done = send(isLatest).finally(() => {
      if (isLatest()) this.#requests.delete(taskId)
    })
    return request.done
  }

  async #readConversations(taskId: string): Promise<Conversation[]> {
    try {
      return await rpc.conversations.getConversationsForTask(this.projectId, taskId)
    } catch (error) {
      log.warn('Failed to read the conversations of a task', { taskId, error: String(error) })
      toastFailure('Failed to load conversations', error)
      return []
    }
  }

  get #registeredTasks(): Task[] {
    return [...this.tasks.values()].flatMap(task => registeredTaskData(task) ?? [])
  }
}

import { isObservable, makeAutoObservable, observable, observableRef, runInAction } from 'mobx'

import type { Issue } from '#shared/issues.ts'
import type { Task } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { ProvisionedTask, type ProvisionedTaskOptions } from './provisioned-task.ts'

/** The data of a task that is still being created. */
export type TaskPlaceholder = Pick<
  Task,
  'id' | 'name' | 'status' | 'createdAt' | 'lastInteractedAt' | 'statusChangedAt' | 'isPinned'
>

export type UnregisteredPhase = 'creating' | 'create-error'
export type UnprovisionedPhase = 'idle' | 'provision' | 'provision-error' | 'teardown' | 'teardown-error'

/** A task that is being created ("unregistered"), not live ("unprovisioned") or live ("provisioned"). */
export class TaskStore {
  state: 'unregistered' | 'unprovisioned' | 'provisioned'
  /** Null while the task is live. */
  phase: UnregisteredPhase | UnprovisionedPhase | null
  /** The complete record, unless the task is still being created. */
  data: Task | TaskPlaceholder
  /** Why the task could not be created, provisioned or torn down. */
  errorMessage: string | null = null
  /** The current step while the task is being provisioned. */
  provisionProgressMessage: string | null = null
  /** The stores that exist only while the task is live. */
  provisionedTask: ProvisionedTask | null = null

  constructor(data: TaskPlaceholder, state: 'unregistered', phase: UnregisteredPhase)
  constructor(data: Task, state: 'unprovisioned', phase: UnprovisionedPhase)
  constructor(
    data: Task | TaskPlaceholder,
    state: 'unregistered' | 'unprovisioned',
    phase: UnregisteredPhase | UnprovisionedPhase,
  ) {
    this.data = observe(data)
    this.state = state
    this.phase = phase
    makeAutoObservable(this, { provisionedTask: observableRef }, { autoBind: true })
  }

  get displayName(): string {
    return this.data.name
  }

  /** Whether the task is being created or provisioned, or has failed to. */
  get isBootstrapping(): boolean {
    return this.state === 'unregistered' || this.phase === 'provision' || this.phase === 'provision-error'
  }

  /** The number of conversations per agent id, or under "unknown" for those without an agent. */
  get conversationStats(): Record<string, number> {
    if (!this.provisionedTask) return registeredTaskData(this)?.conversations ?? {}
    const stats: Record<string, number> = {}
    for (const { data } of this.provisionedTask.conversations.conversations.values()) {
      const agent = data.providerId ?? 'unknown'
      stats[agent] = (stats[agent] ?? 0) + 1
    }
    return stats
  }

  transitionToProvisioned(data: Task, options: ProvisionedTaskOptions): void {
    this.data = observe(data)
    this.provisionedTask = new ProvisionedTask(this, data, options)
    this.#enter('provisioned', null)
  }

  transitionToUnprovisioned(data: Task, phase: UnprovisionedPhase = 'idle'): void {
    this.dispose()
    this.data = observe(data)
    this.#enter('unprovisioned', phase)
  }

  /** Starts watching the task's files and changes. */
  activate(): void {
    this.provisionedTask?.activate()
  }

  dispose(): void {
    this.provisionedTask?.dispose()
    this.provisionedTask = null
  }

  // These methods show a change at once, and undo it when the request fails. The caller shows the error.

  async rename(name: string): Promise<void> {
    const task = registeredTaskData(this)
    if (!task) return
    await this.#change({ name }, async () => {
      const renamed = await rpc.tasks.renameTask(task.projectId, task.id, name)
      // Renaming a task can also rename its branch.
      runInAction(() => Object.assign(this.data, { name: renamed.name, taskBranch: renamed.taskBranch }))
    })
  }

  async setPinned(isPinned: boolean): Promise<void> {
    if (this.state === 'unregistered') return
    await this.#change({ isPinned }, () => rpc.tasks.setTaskPinned(this.data.id, isPinned))
  }

  /** Null removes the link. */
  async updateLinkedIssue(issue: Issue | null): Promise<void> {
    if (this.state === 'unregistered') return
    await rpc.tasks.updateLinkedIssue(this.data.id, issue)
    runInAction(() => Object.assign(this.data, { linkedIssue: issue ?? undefined }))
  }

  #enter(state: 'unprovisioned' | 'provisioned', phase: UnprovisionedPhase | null): void {
    this.state = state
    this.phase = phase
    this.errorMessage = null
    this.provisionProgressMessage = null
  }

  async #change(change: Partial<Task>, send: () => Promise<unknown>): Promise<void> {
    const before = Object.fromEntries(Object.keys(change).map(key => [key, Reflect.get(this.data, key)]))
    runInAction(() => Object.assign(this.data, change))
    try {
      await send()
    } catch (error) {
      runInAction(() => Object.assign(this.data, before))
      log.warn('Failed to change a task', { taskId: this.data.id, change: Object.keys(change), error: String(error) })
      throw error
    }
  }
}

/**
 * Each field is observed on its own. The pull requests are only observed as a whole, because they are large and always
 * replaced.
 */
function observe(data: Task | TaskPlaceholder): Task | TaskPlaceholder {
  return isObservable(data) ? data : observable.object(data as Task, { prs: observableRef })
}

export function createUnregisteredTask(placeholder: TaskPlaceholder): TaskStore {
  return new TaskStore(placeholder, 'unregistered', 'creating')
}

export function createUnprovisionedTask(task: Task): TaskStore {
  return new TaskStore(task, 'unprovisioned', 'idle')
}

// These functions can be used in MobX observers.

export function isRegistered(task: TaskStore): boolean {
  return task.state !== 'unregistered'
}

/** Returns undefined while the task is still being created. */
export function registeredTaskData(task: TaskStore | undefined): Task | undefined {
  return task && isRegistered(task) ? (task.data as Task) : undefined
}

export function asProvisioned(task: TaskStore | undefined): ProvisionedTask | undefined {
  return task?.provisionedTask ?? undefined
}

export function taskDisplayName(task: TaskStore | undefined): string | undefined {
  return task?.data.name
}

export function taskAgentStatus(task: TaskStore | undefined) {
  return asProvisioned(task)?.conversations.taskStatus ?? null
}

const FAILURES: Partial<Record<UnregisteredPhase | UnprovisionedPhase, string>> = {
  'create-error': 'Failed to create task',
  'provision-error': 'Failed to set up workspace',
  'teardown-error': 'Failed to tear down task',
}

/** Returns the message that is shown when a task could not be created, provisioned or torn down. */
export function taskErrorMessage(task: TaskStore | undefined): string | null {
  const failure = FAILURES[task?.phase ?? 'idle']
  return failure === undefined ? null : (task?.errorMessage ?? failure)
}

import { isObservable, makeAutoObservable, observable, observableRef, runInAction } from 'mobx'

import type { ShownAgentStatus } from '#shared/agent-state.ts'
import type { Issue } from '#shared/issues.ts'
import type { CreateTaskParams, Task } from '#shared/tasks.ts'

import { log } from '../../core/log/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { agentStates } from '../conversations/index.ts'
import { ProvisionedTask, type ProvisionedTaskOptions } from './provisioned-task.ts'

/** The data of a task that is still being created. */
export type TaskPlaceholder = Pick<
  Task,
  'id' | 'name' | 'status' | 'createdAt' | 'lastInteractedAt' | 'statusChangedAt' | 'isPinned'
>

/**
 * A task that is being created ("unregistered"), not live ("unprovisioned") or live ("provisioned"). `progress` is the
 * current step.
 */
type TaskLife =
  | { state: 'unregistered'; data: TaskPlaceholder; phase: 'creating'; progress?: string }
  /** `request` is what the person has chosen, for another try. */
  | {
      state: 'unregistered'
      data: TaskPlaceholder
      phase: 'create-error'
      errorMessage: string
      request: CreateTaskParams
    }
  | ({ state: 'unprovisioned'; data: Task } & Rest)
  /** `provisionedTask` has the stores that exist only while the task is live. */
  | { state: 'provisioned'; data: Task; phase: null; provisionedTask: ProvisionedTask }

/** What happens to a task that is not live. */
type Rest =
  | { phase: 'idle' | 'teardown' | 'teardown-error' }
  | { phase: 'provision'; progress?: string }
  | { phase: 'provision-error'; errorMessage: string }

export class TaskStore {
  life: TaskLife

  constructor(life: TaskLife) {
    this.life = life
    makeAutoObservable(this, { life: observableRef }, { autoBind: true })
  }

  get state(): TaskLife['state'] {
    return this.life.state
  }

  /** Null while the task is live. */
  get phase(): TaskLife['phase'] {
    return this.life.phase
  }

  /** The complete record, unless the task is still being created. */
  get data(): Task | TaskPlaceholder {
    return this.life.data
  }

  /** Why the task could not be created or provisioned. */
  get errorMessage(): string | null {
    return 'errorMessage' in this.life ? this.life.errorMessage : null
  }

  /** What is being done to create the task or to make it live. */
  get provisionProgressMessage(): string | null {
    return ('progress' in this.life && this.life.progress) || null
  }

  get provisionedTask(): ProvisionedTask | null {
    return this.life.state === 'provisioned' ? this.life.provisionedTask : null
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

  failCreation(errorMessage: string, request: CreateTaskParams): void {
    if (this.life.state !== 'unregistered') return
    this.life = { state: 'unregistered', data: this.life.data, phase: 'create-error', errorMessage, request }
  }

  transitionToProvisioned(task: Task, options: ProvisionedTaskOptions): void {
    const data = observe(task)
    const provisionedTask = new ProvisionedTask(this, data, options)
    this.life = { state: 'provisioned', data, phase: null, provisionedTask }
  }

  transitionToUnprovisioned(task: Task, rest: Rest = { phase: 'idle' }): void {
    this.provisionedTask?.dispose()
    this.life = { state: 'unprovisioned', data: observe(task), ...rest }
  }

  showProgress(progress: string): void {
    if (this.life.phase === 'creating' || this.life.phase === 'provision') this.life = { ...this.life, progress }
  }

  /** Starts watching the task's files and changes. */
  activate(): void {
    this.provisionedTask?.activate()
  }

  dispose(): void {
    if (this.life.state === 'provisioned') this.transitionToUnprovisioned(this.life.data)
  }

  // These methods show a change at once, and undo it when the request fails. The caller shows the error.

  async rename(name: string): Promise<void> {
    const task = registeredTaskData(this)
    if (!task) return
    await this.#change({ name }, async () => {
      const renamed = await rpc.tasks.renameTask(task.projectId, task.id, name)
      // Renaming a task can also rename its branch.
      const { taskBranch, checkedOutBranch } = renamed
      runInAction(() => Object.assign(this.data, { name: renamed.name, taskBranch, checkedOutBranch }))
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
function observe(task: Task): Task {
  return isObservable(task) ? task : observable.object(task, { prs: observableRef })
}

export function createUnregisteredTask(placeholder: TaskPlaceholder): TaskStore {
  return new TaskStore({ state: 'unregistered', data: observable.object(placeholder), phase: 'creating' })
}

export function createUnprovisionedTask(task: Task): TaskStore {
  return new TaskStore({ state: 'unprovisioned', data: observe(task), phase: 'idle' })
}

// These functions can be used in MobX observers.

export function isRegistered(task: TaskStore): boolean {
  return task.state !== 'unregistered'
}

/** Returns undefined while the task is still being created. */
export function registeredTaskData(task: TaskStore | undefined): Task | undefined {
  return task && task.life.state !== 'unregistered' ? task.life.data : undefined
}

export function asProvisioned(task: TaskStore | undefined): ProvisionedTask | undefined {
  return task?.provisionedTask ?? undefined
}

export function taskDisplayName(task: TaskStore | undefined): string | undefined {
  return task?.data.name
}

/** What the task's agents are doing, or were doing when the task was torn down. */
export function taskAgentStatus(task: TaskStore | undefined): ShownAgentStatus | null {
  const data = registeredTaskData(task)
  return data && !data.archivedAt ? agentStates.taskStatus(data.id) : null
}

/** Whether an agent of the task has done something that the person has not looked at yet. */
export function hasAgentNews(task: TaskStore | undefined): boolean {
  const data = registeredTaskData(task)
  return data !== undefined && !data.archivedAt && agentStates.hasNews(data.id)
}

const FAILURES: Partial<Record<NonNullable<TaskLife['phase']>, string>> = {
  'create-error': 'Failed to create task',
  'provision-error': 'Failed to set up workspace',
  'teardown-error': 'Failed to tear down task',
}

/** Returns the message that is shown when a task could not be created, provisioned or torn down. */
export function taskErrorMessage(task: TaskStore | undefined): string | null {
  const failure = FAILURES[task?.phase ?? 'idle']
  return failure === undefined ? null : (task?.errorMessage ?? failure)
}

import { taskProvisionProgressChannel } from '#shared/events.ts'
import { err, ok, type Result } from '#shared/result.ts'
import type { ProvisionError, ProvisionStep, Task, TaskTeardownError } from '#shared/tasks.ts'
import type { TerminalRecord } from '#shared/terminals.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { killTmuxSessionsOf } from '../../agents/programs/index.ts'
import { events } from '../../core/events/index.ts'
import { HookBus } from '../../core/hooks/index.ts'
import { log } from '../../core/log/index.ts'
import { LifecycleMap, RequestQueue, runAll, toLifecycleError, withTimeout } from '../lifecycle/index.ts'
import {
  readProjectSettings,
  resolveTaskEnv,
  workspaceRegistry,
  type EnvFolder,
  type OpenProject,
  type ReleaseMode,
  type ResolvedEnv,
} from '../workspaces/index.ts'
import { provisionBYOITask } from './provision-byoi-task.ts'
import { formatProvisionTaskError, toProvisionError } from './provision-error.ts'
import { provisionLocalTask } from './provision-local-task.ts'
import type { ProvisionedTask, Provisioning, TaskPersistData, TaskProvider } from './provisioning.ts'
import { findTask } from './task-records.ts'

const TASK_TIMEOUT_MS = 600_000

export interface ActiveTask extends ProvisionedTask {
  projectId: string
}

interface TaskManagerHooks {
  'task:provisioned': (task: {
    projectId: string
    taskId: string
    taskBranch?: string
    workspaceId: string
    /** Only for a folder of this machine. Empty for the project's own folder. */
    worktreeGitDir?: string
  }) => unknown
  'task:torn-down': (task: { projectId: string; taskId: string; workspaceId: string }) => unknown
}

/** Provisions tasks and ends them. Requests for one task are processed in order. */
export class TaskManager {
  readonly hooks = new HookBus<TaskManagerHooks>('TaskManager')
  readonly #requests = new RequestQueue()
  readonly #tasks = new LifecycleMap<ActiveTask, ProvisionError, TaskTeardownError>({
    postTeardown: (taskId, { projectId, persistData: { workspaceId } }) => {
      this.hooks._emit('task:torn-down', { projectId, taskId, workspaceId })
    },
  })
  /** The projects of the tasks that are being provisioned, by task id. */
  readonly #starting = new Map<string, string>()

  /**
   * Provisions a task and starts the given terminals. Agents start when somebody first looks at them. `makeBranch`
   * creates the task's branch before that, and a request to end the task waits for it too.
   */
  provisionTask(
    project: OpenProject,
    { id: taskId }: Task,
    terminals: TerminalRecord[],
    makeBranch?: () => Promise<void>,
  ): Promise<Result<ActiveTask, ProvisionError>> {
    return this.#requests.run(taskId, 'provision', () =>
      this.#tasks.provision(taskId, async () => {
        this.#starting.set(taskId, project.projectId)
        try {
          return await this.#bringToLife(project, taskId, terminals, makeBranch)
        } finally {
          this.#starting.delete(taskId)
        }
      }),
    )
  }

  /** Does nothing for a task that is not live. */
  teardownTask(taskId: string, mode: ReleaseMode = 'terminate'): Promise<Result<undefined, TaskTeardownError>> {
    return this.#requests.run(taskId, mode, async () => {
      const result = await this.#tasks.teardown(taskId, task => this.#end(task, mode))
      return result ?? ok()
    })
  }

  /** Runs work that must not happen while the task is being provisioned or ended. */
  inTurn<T>(taskId: string, work: () => Promise<T>): Promise<T> {
    return this.#requests.run(taskId, Symbol('once'), work)
  }

  async teardownAllForProject(projectId: string, mode: ReleaseMode): Promise<void> {
    const starting = [...this.#starting].filter(([, project]) => project === projectId).map(([taskId]) => taskId)
    const tasks = new Set([...starting, ...this.getActiveTaskIds(projectId)])
    await Promise.all([...tasks].map(taskId => this.teardownTask(taskId, mode)))
  }

  /** Also returns undefined for a task that is ending, since sessions started now would outlive it. */
  getTask(taskId: string): TaskProvider | undefined {
    return this.#get(taskId)?.taskProvider
  }

  getPersistData(taskId: string): TaskPersistData | undefined {
    return this.#get(taskId)?.persistData
  }

  getWorkspaceId(taskId: string): string | undefined {
    return this.getPersistData(taskId)?.workspaceId
  }

  /** In the order in which the tasks became live. */
  getActiveTaskIds(projectId: string): string[] {
    return this.#tasks.keys().filter(taskId => this.#tasks.get(taskId)?.projectId === projectId)
  }

  #get(taskId: string): ActiveTask | undefined {
    return this.#tasks.isEnding(taskId) ? undefined : this.#tasks.get(taskId)
  }

  async #bringToLife(
    project: OpenProject,
    taskId: string,
    terminals: TerminalRecord[],
    makeBranch?: () => Promise<void>,
  ): Promise<Result<ActiveTask, ProvisionError>> {
    const { projectId } = project
    const patience = new AbortController()
    let lastStep: ProvisionStep | null = null
    const begin: Provisioning['begin'] = (step, message) => {
      patience.signal.throwIfAborted()
      lastStep = step
      events.emit(taskProvisionProgressChannel, { taskId, projectId, step, message })
    }
    try {
      if (project.isClosing) throw new Error('The project is being closed')
      // The task may have been deleted or renamed while this request waited.
      const task = findTask(taskId)
      if (!task) throw new Error(`Task not found: ${taskId}`)
      await makeBranch?.()
      const request = { project, task, terminals, hasNewBranch: makeBranch !== undefined, begin }
      const provisioned = await withTimeout(executeProvision(request), TASK_TIMEOUT_MS)
      const { taskBranch } = provisioned.taskProvider
      const { workspaceId, worktreeGitDir } = provisioned.persistData
      this.hooks._emit('task:provisioned', { projectId, taskId, taskBranch, workspaceId, worktreeGitDir })
      return ok({ ...provisioned, projectId })
    } catch (error) {
      // If the provisioning is still running, it stops at its next step and releases what it has.
      patience.abort(error)
      const reason = toProvisionError(error, lastStep)
      const text = formatProvisionTaskError(reason)
      log.error('TaskManager: failed to provision task', { taskId, projectId, error: text })
      return err(reason)
    }
  }

  async #end(task: ActiveTask, mode: ReleaseMode): Promise<Result<undefined, TaskTeardownError>> {
    try {
      await withTimeout(executeTeardown(task, mode), TASK_TIMEOUT_MS)
      return ok()
    } catch (error) {
      const { taskId } = task.taskProvider
      log.error('TaskManager: failed to teardown task', { taskId, error: String(error) })
      return err(toLifecycleError(error))
    }
  }
}

async function executeProvision(
  request: Omit<Provisioning, 'settings' | 'resolveEnv' | 'logPrefix'>,
): Promise<ProvisionedTask> {
  const { task, project, hasNewBranch: isNew } = request
  const settings = project.settings.get()
  const reading = settings.then(found => readProjectSettings(project, found))
  // Whoever needs them gets the error.
  reading.catch(() => undefined)
  let env: Promise<ResolvedEnv> | undefined
  const resolveEnv = (folder: EnvFolder) => (env ??= resolveTaskEnv(task, folder, project, { reading, isNew }))
  const provisioning = { ...request, settings, resolveEnv }
  const logPrefix = `${project.defaultWorkspaceType.kind}ProjectProvider`
  if (task.workspaceProvider !== 'byoi') return provisionLocalTask({ ...provisioning, logPrefix })
  const { workspaceProvider } = await reading
  if (!workspaceProvider) {
    throw new Error('Task has workspaceProvider=byoi but project has no script provider configured')
  }
  return provisionBYOITask({ ...provisioning, logPrefix: `${logPrefix}[byoi]` }, workspaceProvider)
}

async function executeTeardown({ taskProvider, projectId, workspace }: ActiveTask, mode: ReleaseMode): Promise<void> {
  const { conversations, terminals, taskId } = taskProvider
  if (mode === 'detach' && conversations.survivesQuit) {
    const release = () => workspaceRegistry.release(workspace, 'detach')
    await runAll([() => conversations.detachAll(), () => terminals.detachAll(), release])
    return
  }
  await runAll([
    // Also ends sessions from an earlier run of the program that nobody has opened since.
    () => killTmuxSessionsOf(workspace.ctx, projectId, taskId),
    () => conversations.destroyAll(),
    () => terminals.destroyAll(),
    () => workspaceRegistry.release(workspace),
  ])
  agentStates.noteTaskEnded(taskId)
}

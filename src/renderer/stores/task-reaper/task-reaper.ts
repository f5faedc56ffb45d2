import type { AppSettings } from '#shared/settings.ts'

import { log } from '../../core/log/index.ts'
import { navigation } from '../../core/navigation/index.ts'
import { rpc } from '../../core/rpc/index.ts'
import { agentStates } from '../conversations/index.ts'
import type { ProjectManagerStore } from '../projects/index.ts'
import { registeredTaskData, type ProvisionedTask, type TaskStore } from '../tasks/index.ts'
import { selectTasksToReap } from './select-tasks.ts'

const SWEEP_INTERVAL_MS = 60_000

/**
 * Tears down live tasks that are not in use, because each one holds programs, watchers and stores. In the others it ends
 * the agents of automations' earlier runs, since an automation that runs often keeps its task in use for ever.
 */
export class TaskReaper {
  #projects: ProjectManagerStore | undefined
  #timer: ReturnType<typeof setInterval> | undefined
  #lastSweepAt = Date.now()

  start(projects: ProjectManagerStore): void {
    this.#projects = projects
    this.#timer ??= setInterval(() => {
      this.sweep().catch((error: unknown) => log.warn('TaskReaper: sweep failed', String(error)))
    }, SWEEP_INTERVAL_MS)
  }

  stop(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  /** Resolves when the selected tasks have been torn down, and the selected agents have ended. */
  async sweep(): Promise<void> {
    const since = this.#lastSweepAt
    this.#lastSweepAt = Date.now()
    const quiet = this.#findQuietTasks().map(({ taskId }) => taskId)
    const [limits, inUse] = await Promise.all([
      rpc.appSettings.get('resources') as Promise<AppSettings['resources']>,
      quiet.length > 0 ? rpc.tasks.getActivity(quiet, since) : Promise.resolve<string[]>([]),
    ])
    // Check again, because the person may have opened one of the tasks in the meantime.
    const candidates = this.#findQuietTasks().filter(task => {
      if (quiet.includes(task.taskId) && !inUse.includes(task.taskId)) return true
      task.touch()
      return false
    })
    const hasCurrentTask = navigation.shownTask !== undefined
    const now = Date.now()
    const selected = selectTasksToReap(candidates, { ...limits, now, hasCurrentTask })
    if (selected.size > 0) log.info('TaskReaper: tearing down idle tasks', [...selected])
    const isSelected = ({ taskId }: ProvisionedTask) => selected.has(taskId)
    const others = this.#liveTasks.flatMap(({ live }) => (isSelected(live) ? [] : [live]))
    const { idleTaskTimeoutMinutes: minutes } = limits
    await Promise.all([
      ...candidates.filter(isSelected).map(task => this.#putToRest(task)),
      ...(minutes > 0 ? others.map(({ conversations }) => conversations.restRuns(now - minutes * 60_000)) : []),
    ])
  }

  get #liveTasks(): { task: TaskStore; live: ProvisionedTask }[] {
    const projects = [...(this.#projects?.projects.values() ?? [])]
    return projects
      .flatMap(({ mountedProject }) => [...(mountedProject?.taskManager.tasks.values() ?? [])])
      .flatMap(task => (task.provisionedTask ? [{ task, live: task.provisionedTask }] : []))
  }

  /** Returns the live tasks that are not in use in the window, and marks all others as used. */
  #findQuietTasks(): ProvisionedTask[] {
    return this.#liveTasks.flatMap(({ task, live }) => {
      if (!isUsed(task, live)) return [live]
      live.touch()
      return []
    })
  }

  async #putToRest({ projectId, taskId }: ProvisionedTask): Promise<void> {
    try {
      await this.#projects?.projects.get(projectId)?.mountedProject?.taskManager.teardownTask(taskId)
    } catch (error) {
      log.warn('TaskReaper: teardown failed', { taskId, error: String(error) })
    }
  }
}

function isUsed(task: TaskStore, live: ProvisionedTask): boolean {
  const { taskId, conversations, devServers, draftComments, taskView, workspace } = live
  return (
    navigation.shownTask?.taskId === taskId ||
    agentStates.inUse(taskId) > 0 ||
    conversations.creating.size > 0 ||
    devServers.urls.length > 0 ||
    draftComments.hasText ||
    taskView.diffView.commit.isBegun ||
    workspace.git.isPushing ||
    // Tearing down such a task may delete its machine, including the history of its agents.
    registeredTaskData(task)?.workspaceProvider === 'byoi'
  )
}

export const taskReaper = new TaskReaper()

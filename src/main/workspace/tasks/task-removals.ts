import { randomUUID } from 'node:crypto'

import type { Task } from '#shared/tasks.ts'

import { endLostPrograms, killTmuxSessionsOf } from '../../agents/sessions/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { openMachine, type OpenProject } from '../workspaces/index.ts'
import { endMachineOf } from './machines.ts'
import { findProjectsOnRepository, findTasksOn, hasOwnBranch } from './task-branches.ts'
import { getTaskFolder, leaveFolder } from './task-folders.ts'
import type { TaskManager } from './task-manager.ts'
import { findTask } from './task-records.ts'

interface Removal {
  /** One task can be archived several times. */
  id: string
  taskId: string
  projectId: string
  taskBranch?: string
  /** Where the task worked. */
  folder?: string
  isDeleted: boolean
  /** With all work: the person has agreed to lose it. */
  mayDiscard: boolean
  /** The branch was made for the task. */
  isOwnBranch: boolean
}

/**
 * Ends what archived and deleted tasks leave: sessions, machines, worktrees and branches. What has to go is stored
 * together with the change of the task's row, so it also goes when the program ends before or the project is closed.
 */
export class TaskRemovals {
  readonly #due = new KV<Record<string, Removal>>('task-removal')
  readonly #running = new Map<string, Promise<void>>()
  readonly #taskManager: Pick<TaskManager, 'teardownTask'>

  constructor(taskManager: Pick<TaskManager, 'teardownTask'>) {
    this.#taskManager = taskManager
  }

  /** Belongs into the transaction that archives or deletes the task's row. */
  remember(task: Task, how: 'archived' | 'deleted', { folder = getTaskFolder(task.id), isCreated = true } = {}): void {
    const { id: taskId, projectId, taskBranch } = task
    const id = randomUUID()
    const isDeleted = how === 'deleted'
    const details = { isDeleted, mayDiscard: isDeleted && isCreated, isOwnBranch: hasOwnBranch(task) }
    this.#due.setOrThrow(id, { id, taskId, projectId, taskBranch, folder, ...details })
    if (isDeleted) leaveFolder(taskId)
  }

  /** Does what is due in the project. Never fails: what could not be done stays due for its next opening. */
  async carryOut(project: OpenProject): Promise<void> {
    await Promise.all(this.#dueIn(project).map(removal => this.#once(project, removal)))
  }

  /** Before the branch's name is given to a new task: waits until what earlier ones left of it has gone. */
  async carryOutFor(project: OpenProject, taskBranch: string): Promise<void> {
    const ofBranch = this.#dueIn(project).filter(removal => removal.taskBranch === taskBranch)
    await Promise.all(ofBranch.map(removal => this.#once(project, removal)))
  }

  /** Ends what removed tasks still run on a host that is back. All else goes when the project is next opened. */
  async endPrograms(project: OpenProject): Promise<void> {
    const removed = this.#dueIn(project).filter(({ taskId }) => !isRestored(taskId))
    await Promise.all(
      removed.map(({ taskId }) =>
        endLeftovers(project, taskId).catch((error: unknown) =>
          log.warn('Failed to end what a removed task still runs', { taskId, error: String(error) }),
        ),
      ),
    )
  }

  #dueIn({ projectId }: OpenProject): Removal[] {
    const due = Object.values(this.#due.getAll()).filter(removal => removal !== undefined)
    return due.filter(removal => removal.projectId === projectId)
  }

  /**
   * Ends all that runs for a task, whether it is live or was left by an earlier run of the program. Fails when its
   * host can't be reached. A machine that may hold work goes only with a deleted task.
   */
  async endTask(project: OpenProject, taskId: string, { isDeleted = true } = {}): Promise<void> {
    await this.#taskManager.teardownTask(taskId, 'terminate')
    await endLeftovers(project, taskId)
    if (isDeleted) await endMachineOf(project, taskId)
  }

  #once(project: OpenProject, removal: Removal): Promise<void> {
    const { id, taskId } = removal
    const running = this.#running.get(id)
    if (running) return running
    const run = this.#remove(project, removal)
      .then(left => (left ? this.#due.set(id, left) : this.#due.del(id)))
      .catch((error: unknown) => log.warn('Failed to remove what is left of a task', { taskId, error: String(error) }))
      .finally(() => this.#running.delete(id))
    this.#running.set(id, run)
    return run
  }

  /** Answers what stays due. */
  async #remove(project: OpenProject, removal: Removal): Promise<Removal | undefined> {
    const { taskId, taskBranch, isDeleted } = removal
    if (isRestored(taskId)) return undefined
    await this.endTask(project, taskId, { isDeleted })
    return taskBranch === undefined ? undefined : removeFolderAndBranch(project, { ...removal, taskBranch })
  }
}

/** Answers what stays due. */
async function removeFolderAndBranch(
  project: OpenProject,
  removal: Removal & { taskBranch: string },
): Promise<Removal | undefined> {
  const { taskId, taskBranch, isDeleted, isOwnBranch, mayDiscard } = removal
  const { worktreeService, repository } = project
  // A task of an earlier version may have a folder that is not noted, and work of others may lie there.
  const folder = removal.folder ?? (await worktreeService.getWorktree(taskBranch))
  const discardWork = mayDiscard && removal.folder !== undefined
  const outcome = folder === undefined ? 'gone' : await worktreeService.removeWorktree(folder, { discardWork })
  if (outcome === 'failed') return removal
  if (outcome === 'gone' && !isRestored(taskId)) leaveFolder(taskId)
  // What else is left of an archived task holds work.
  if (!isDeleted) return outcome === 'in-use' ? removal : undefined

  const projectIds = await findProjectsOnRepository(project)
  const isShared = () => findTasksOn(projectIds, taskBranch).length > 0
  if (outcome === 'in-use' || outcome === 'kept') {
    // Nobody has agreed to lose what is done there from now on.
    return { ...removal, mayDiscard: false, isOwnBranch: isOwnBranch && !isShared() }
  }
  const mayLoseCommits = mayDiscard && outcome === 'gone'
  if (!isOwnBranch || (!mayLoseCommits && (await repository.hasOwnCommits(taskBranch)))) return undefined
  // Last: a task that has just begun to use the branch keeps it.
  if (isShared()) return undefined
  const deletion = await repository.deleteBranch(taskBranch)
  if (deletion.success || deletion.error.type === 'not_found') return undefined
  log.warn('Failed to delete the branch of a task', { taskId, taskBranch, ...deletion.error })
  // Somebody has it checked out elsewhere, and keeps it. What else went wrong need not do so again.
  return deletion.error.type === 'is_current' ? undefined : removal
}

function isRestored(taskId: string): boolean {
  const task = findTask(taskId)
  return task !== undefined && task.archivedAt === undefined
}

/** Ends what runs for a task though it is not live, in tmux or over a connection that was lost. */
async function endLeftovers({ projectId, defaultWorkspaceType }: OpenProject, taskId: string): Promise<void> {
  const machine = openMachine(defaultWorkspaceType)
  await killTmuxSessionsOf(machine, projectId, taskId)
  await endLostPrograms(machine, projectId, taskId)
}

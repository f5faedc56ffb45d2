import { randomUUID } from 'node:crypto'

import type { Task } from '#shared/tasks.ts'

import { endLostPrograms, killTmuxSessionsOf } from '../../agents/sessions/index.ts'
import { KV } from '../../core/kv/index.ts'
import { log } from '../../core/log/index.ts'
import { openMachine, workspaceRegistry, type OpenProject } from '../workspaces/index.ts'
import { endMachineOf } from './machines.ts'
import { findBranchToday, findProjectsAt, hasOwnBranch, isBranchWanted } from './task-branches.ts'
import type { TaskManager } from './task-manager.ts'
import { findTask } from './task-records.ts'

interface Removal {
  /** One task can be archived several times. */
  id: string
  taskId: string
  projectId: string
  taskBranch?: string
  /** Gone for good, with all its work: the person has agreed to lose it. */
  isDeleted: boolean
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
  remember(task: Task, how: 'archived' | 'deleted'): void {
    const { id: taskId, projectId, taskBranch } = task
    const id = randomUUID()
    const isOwnBranch = hasOwnBranch(task)
    this.#due.setOrThrow(id, { id, taskId, projectId, taskBranch, isDeleted: how === 'deleted', isOwnBranch })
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
      .then(isDone => (isDone ? this.#due.del(id) : undefined))
      .catch((error: unknown) => log.warn('Failed to remove what is left of a task', { taskId, error: String(error) }))
      .finally(() => this.#running.delete(id))
    this.#running.set(id, run)
    return run
  }

  /** Answers no when something stays that has to go. */
  async #remove(project: OpenProject, removal: Removal): Promise<boolean> {
    const { taskId, taskBranch, isDeleted } = removal
    if (isRestored(taskId)) return true
    await this.endTask(project, taskId, { isDeleted })
    return taskBranch === undefined || removeFolderAndBranch(project, { ...removal, taskBranch })
  }
}

/** Answers no when one of them stays that has to go. */
async function removeFolderAndBranch(
  project: OpenProject,
  { taskId, taskBranch, isDeleted, isOwnBranch }: Removal & { taskBranch: string },
): Promise<boolean> {
  const { projectId, worktreeService, repository } = project
  const branch = await findBranchToday(project, taskBranch)
  const { folder: place, madeFor = branch, checkedOut, workingCopies } = await worktreeService.getUse(branch)
  const projectIds = findProjectsAt(workingCopies, projectId)
  // From here to the removal's turn nothing is awaited: a task that begins to use the branch now gets a new worktree.
  const isWanted = (name: string) => isBranchWanted(projectIds, name, { archivedToo: isDeleted })
  // The folder is another task's, or an agent has switched to a branch that another task has now, or made a worktree for
  // it inside this one. That task's work lies here too, and the folder goes when it has gone.
  if ([madeFor, ...checkedOut].some(name => name !== branch && isWanted(name))) return false
  if (isWanted(branch)) return true
  // Another task on its way out that still works there sees to the rest, if it has the same branch.
  if (place !== undefined && workspaceRegistry.isHeldAt({ projectId, place })) {
    return checkedOut.every(name => name === branch)
  }
  const isGone = await worktreeService.removeBranchWorktree(branch, { discardWork: isDeleted })
  // What is left of an archived task holds work.
  if (!isGone) return !isDeleted
  // A branch that somebody has renamed by hand is theirs.
  if (!isDeleted || !isOwnBranch || branch !== taskBranch || isWanted(branch)) return true
  const deletion = await repository.deleteBranch(taskBranch)
  if (deletion.success || deletion.error.type === 'not_found') return true
  log.warn('Failed to delete the branch of a task', { taskId, taskBranch, ...deletion.error })
  // Somebody has it checked out elsewhere, and keeps it. What else went wrong need not do so again.
  return deletion.error.type === 'is_current'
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

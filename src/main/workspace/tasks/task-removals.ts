import { randomUUID } from 'node:crypto'

import { taskFolderLeftChannel } from '#shared/events.ts'
import type { Task } from '#shared/tasks.ts'

import { agentStates } from '../../agents/agent-states/index.ts'
import { endLostPrograms, killTmuxSessionsOf } from '../../agents/programs/index.ts'
import { events } from '../../core/events/index.ts'
import { log } from '../../core/log/index.ts'
import { openMachine, type OpenProject } from '../workspaces/index.ts'
import type { LeftFolder } from '../worktrees/index.ts'
import { forgetTrust } from './forget-trust.ts'
import { endMachineOf } from './machines.ts'
import { deleteRemoval, findRemovals, storeRemoval, type Removal } from './removal-records.ts'
import {
  findDoomedBranches,
  findProjectsOnRepository,
  findTasksOn,
  hasOwnBranch,
  noteCheckout,
} from './task-branches.ts'
import { countDeletedProjects, getTaskFolder, leaveFolder, wasBranchInUse } from './task-folders.ts'
import type { TaskManager } from './task-manager.ts'
import { findTask } from './task-records.ts'

/**
 * Removes what archived and deleted tasks leave behind: sessions, machines, worktrees and branches. Each removal is
 * stored in the transaction that changes the task's row, so it is also done if the program ends or the project is
 * closed before.
 */
export class TaskRemovals {
  readonly #running = new Map<string, Promise<void>>()
  readonly #taskManager: Pick<TaskManager, 'teardownTask'>

  constructor(taskManager: Pick<TaskManager, 'teardownTask'>) {
    this.#taskManager = taskManager
  }

  /** Call this in the transaction that archives or deletes the task's row, before the row is deleted. */
  remember(task: Task, how: 'archived' | 'deleted', { folder = getTaskFolder(task.id) } = {}): void {
    const { id: taskId, projectId, taskBranch } = task
    const details = { isDeleted: how === 'deleted', isOwnBranch: hasOwnBranch(task) }
    storeRemoval({ id: randomUUID(), taskId, projectId, taskBranch, folder, ...details })
  }

  /**
   * Does all pending removals of the project. Never throws: failed ones are tried again when the project opens next.
   *
   * `deletedNow` is the task whose deletion this call belongs to. Only its work may be discarded, and the person is told
   * if its folder can't be removed, so that they can ask for another such try. All others keep the work, since the person
   * did not agree to lose what was done in the meantime.
   */
  async carryOut(project: OpenProject, deletedNow?: string): Promise<void> {
    const pending = findRemovals(project.projectId)
    await Promise.all(
      pending.map(removal => this.#once(project, removal, removal.isDeleted && removal.taskId === deletedNow)),
    )
  }

  /** Waits until everything that earlier tasks left of this branch is removed, so that a new task can use its name. */
  async carryOutFor(project: OpenProject, taskBranch: string): Promise<void> {
    const ofBranch = findRemovals(project.projectId).filter(removal => removal.taskBranch === taskBranch)
    await Promise.all(ofBranch.map(removal => this.#once(project, removal)))
  }

  /**
   * Ends programs of removed tasks on a host that is reachable again. Everything else is removed when the project opens
   * next.
   */
  async endPrograms(project: OpenProject): Promise<void> {
    const removed = findRemovals(project.projectId).filter(({ taskId }) => !isRestored(taskId))
    await Promise.all(
      removed.map(({ taskId }) =>
        endLeftovers(project, taskId).catch((error: unknown) =>
          log.warn('Failed to end what a removed task still runs', { taskId, error: String(error) }),
        ),
      ),
    )
  }

  /**
   * Ends everything that runs for a task, live or left by an earlier run of the program. Throws when its host can't be
   * reached. A machine that may hold work is only ended for a deleted task.
   */
  async endTask(project: OpenProject, taskId: string, { isDeleted = true } = {}): Promise<void> {
    await this.#taskManager.teardownTask(taskId, 'terminate')
    await endLeftovers(project, taskId)
    if (isDeleted) await endMachineOf(project, taskId)
  }

  #once(project: OpenProject, removal: Removal, discardWork = false): Promise<void> {
    const { id, taskId, projectId } = removal
    const running = this.#running.get(id)
    if (running) return running
    const remove = async () => {
      const { rest, left } = await this.#remove(project, removal, discardWork)
      if (rest) storeRemoval(rest)
      else deleteRemoval(id)
      if (left && discardWork) events.emit(taskFolderLeftChannel, { projectId, taskId, ...left })
    }
    const run = remove()
      .catch((error: unknown) => log.warn('Failed to remove what is left of a task', { taskId, error: String(error) }))
      .finally(() => this.#running.delete(id))
    this.#running.set(id, run)
    return run
  }

  async #remove(project: OpenProject, removal: Removal, discardWork: boolean): Promise<Remains> {
    const { taskId, taskBranch, isDeleted } = removal
    if (isRestored(taskId)) return {}
    const deletedBefore = countDeletedProjects()
    await this.endTask(project, taskId, { isDeleted })
    if (taskBranch === undefined) return {}
    const failures: LeftFolder[] = []
    const circumstances = { discardWork, deletedBefore, onLeft: (left: LeftFolder) => void failures.push(left) }
    const rest = await removeFolderAndBranch(project, { ...removal, taskBranch }, circumstances)
    const [left] = failures
    if (!left || !isDeleted || removal.folder === undefined) return { rest }
    // Without a rest, the branch is gone already.
    return { rest: { ...(rest ?? { ...removal, isOwnBranch: false }), folder: left.folder }, left }
  }
}

interface Remains {
  /** What is still to be removed. */
  rest?: Removal
  /** The folder of a deleted task, if it could not be removed. */
  left?: LeftFolder
}

interface Circumstances {
  /** The person has just agreed to lose the task's work. */
  discardWork: boolean
  /** How many projects had been deleted when the removal began. */
  deletedBefore: number
  onLeft: (left: LeftFolder) => void
}

/** Returns what is still to be removed. */
async function removeFolderAndBranch(
  project: OpenProject,
  removal: Removal & { taskBranch: string },
  { discardWork, deletedBefore, onLeft }: Circumstances,
): Promise<Removal | undefined> {
  const { taskId, taskBranch, isDeleted, isOwnBranch } = removal
  const { worktreeService, repository } = project
  // The folder of a task from an earlier version may not be stored, and may contain work of others.
  const folder = removal.folder ?? (await worktreeService.getWorktree(taskBranch))
  const options = { discardWork: discardWork && removal.folder !== undefined, deletedBefore, onLeft }
  if (!isDeleted && folder !== undefined) {
    // Restored with the folder. On hosts, nobody may have seen yet that an agent has switched.
    const branch = await worktreeService.getBranchIn(folder)
    if (branch !== undefined) noteCheckout(taskId, branch)
  }
  const outcome = folder === undefined ? 'gone' : await worktreeService.removeWorktree(folder, options)
  if (outcome === 'failed') return removal
  if (outcome === 'gone' && folder !== undefined) await forgetTrust(project, folder)
  if (outcome === 'gone' && !isRestored(taskId)) leaveFolder(taskId)
  // Whatever else is left of an archived task holds work, so it stays.
  if (!isDeleted) return outcome === 'in-use' ? removal : undefined

  const projectIds = await findProjectsOnRepository(project)
  const isShared = () => wasBranchInUse(taskBranch, deletedBefore) || findTasksOn(projectIds, taskBranch).length > 0
  if (outcome === 'in-use' || outcome === 'kept') return { ...removal, isOwnBranch: isOwnBranch && !isShared() }
  if (!isOwnBranch) return undefined
  const mayLoseCommits = discardWork && outcome === 'gone'
  // Two branches that are removed at the same time must not count as each other's copy.
  if (!mayLoseCommits && (await repository.hasOwnCommits(taskBranch, await findDoomedBranches(project)))) {
    return undefined
  }
  // Checked last, so that a task that has just begun to use the branch keeps it.
  if (isShared()) return undefined
  const deletion = await repository.deleteBranch(taskBranch)
  if (deletion.success || deletion.error.type === 'not_found') return undefined
  log.warn('Failed to delete the branch of a task', { taskId, taskBranch, ...deletion.error })
  // The branch is checked out elsewhere, so it is kept. After any other error the deletion is tried again.
  return deletion.error.type === 'is_current' ? undefined : removal
}

function isRestored(taskId: string): boolean {
  const task = findTask(taskId)
  return task !== undefined && task.archivedAt === undefined
}

/** Ends programs of a task that is not live, in tmux or from a lost connection. */
async function endLeftovers({ projectId, defaultWorkspaceType }: OpenProject, taskId: string): Promise<void> {
  const machine = openMachine(defaultWorkspaceType)
  await killTmuxSessionsOf(machine, projectId, taskId)
  agentStates.noteTaskEnded(taskId)
  await endLostPrograms(machine, projectId, taskId)
}

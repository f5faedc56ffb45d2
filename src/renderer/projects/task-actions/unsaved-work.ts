import { errorMessage } from '#shared/error-message.ts'

import { rpc } from '../../core/rpc/index.ts'
import { getTaskStore } from '../../stores/app-state/index.ts'
import { describeWorkToEnd } from './agents-at-work.ts'

/** More names would only fill the dialog. */
const MAX_NAMED = 5

/**
 * Describes the work that would be lost if these tasks were deleted, with an example for each, the agents that would be
 * ended, and the worktrees that would stay. Undefined if there is none of them.
 */
export async function describeUnsavedWork(projectId: string, taskIds: string[]): Promise<string | undefined> {
  const losses: string[] = []
  const worktrees: string[] = []
  // One after another, because each check reads a lot from the disk.
  for (const taskId of taskIds) {
    const task = getTaskStore(projectId, taskId)
    // A task that is being created has no work. One whose creation has failed may go on in an earlier folder.
    if (!task || task.phase === 'creating') continue
    const work = await rpc.tasks
      .getUnsavedWork(taskId, taskIds)
      .catch((error: unknown) => `work that could not be looked at (${errorMessage(error)})`)
    if (work) losses.push(taskIds.length === 1 ? work : `${task.displayName}: ${work}`)
    // If that fails, the answer before has said why.
    const worktree = await rpc.tasks.getLastingWorktree(taskId).catch(() => undefined)
    if (worktree !== undefined) worktrees.push(worktree)
  }
  const staying = worktrees.length === 1 ? 'This worktree and its branch' : 'These worktrees and their branches'
  const lines = [
    ...(await describeWorkToEnd(taskIds)),
    ...listSome('Work would be lost, such as:', losses),
    ...listSome(`${staying} stay on the disk:`, worktrees),
  ]
  return lines.join('\n') || undefined
}

/** Returns no text if there is nothing to list. */
function listSome(heading: string, items: string[]): string[] {
  if (items.length === 0) return []
  const more = items.length - MAX_NAMED
  return [heading, ...items.slice(0, MAX_NAMED), ...(more > 0 ? [`and more in ${more} other tasks`] : [])]
}

import { errorMessage } from '#shared/error-message.ts'

import { rpc } from '../../core/rpc/index.ts'
import { getTaskStore } from '../../stores/app-state/index.ts'
import { describeWorkToEnd } from './agents-at-work.ts'

/** More names would only fill the dialog. */
const MAX_NAMED = 5

/**
 * Describes the work that would be lost if these tasks were deleted, with an example for each, and the agents that would
 * be ended. Undefined if there is none.
 */
export async function describeUnsavedWork(projectId: string, taskIds: string[]): Promise<string | undefined> {
  const losses: string[] = []
  // One after another, because each check reads a lot from the disk.
  for (const taskId of taskIds) {
    const task = getTaskStore(projectId, taskId)
    // A task that is being created has no work. One whose creation has failed may go on in an earlier folder.
    if (!task || task.phase === 'creating') continue
    const work = await rpc.tasks
      .getUnsavedWork(taskId, taskIds)
      .catch((error: unknown) => `work that could not be looked at (${errorMessage(error)})`)
    if (work) losses.push(taskIds.length === 1 ? work : `${task.displayName}: ${work}`)
  }
  const more = losses.length - MAX_NAMED
  const lines = [
    ...(await describeWorkToEnd(taskIds)),
    ...(losses.length > 0 ? ['Work would be lost, such as:', ...losses.slice(0, MAX_NAMED)] : []),
    ...(more > 0 ? [`and more in ${more} other tasks`] : []),
  ]
  return lines.join('\n') || undefined
}

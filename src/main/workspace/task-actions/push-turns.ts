import { createTurns } from '../../core/turns/index.ts'
import { findTask, taskManager } from '../tasks/index.ts'

/**
 * Queues the first push of a task's branch and its renames on the remote, by task. A branch that is renamed there while
 * it is pushed would lose its upstream, and its old name would stay.
 */
export const inPushTurn = createTurns()

/**
 * Whether the task's branch has another name than `branch` by now, or is gone with its task. Waits for a renaming that
 * has begun, since git knows the new name before the task does.
 */
export function isRenamed(taskId: string, branch: string): Promise<boolean> {
  return taskManager.inTurn(taskId, async () => findTask(taskId)?.taskBranch !== branch)
}

import { createTurns } from '../../core/turns/index.ts'

/**
 * Queues the first push of a task's branch and its renames on the remote, by task. A branch that is renamed there while
 * it is pushed would lose its upstream, and its old name would stay.
 */
export const inPushTurn = createTurns()

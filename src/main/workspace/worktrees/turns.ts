import { createTurns } from '../../core/turns/index.ts'

/** Queues operations that must not run at the same time in a worktree, a pool of worktrees or a repository. */
export const inTurn = createTurns()

import { createTurns } from '../../core/turns/index.ts'

/** For what must not happen at once in a worktree, a pool of them or a repository. */
export const inTurn = createTurns()

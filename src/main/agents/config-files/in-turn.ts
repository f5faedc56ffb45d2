import { createTurns } from '../../core/turns/index.ts'

/** Queues changes of configuration files, so that none is overwritten by another. The key is the file's path. */
export const inTurn = createTurns()

import { createTurns } from '../../core/turns/index.ts'

/** For whoever reads a configuration file and writes it back, by the file's path. */
export const inTurn = createTurns()

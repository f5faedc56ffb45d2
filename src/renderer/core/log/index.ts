import { createLogger } from '#shared/logger.ts'

/** The window's log, written to the browser's console. */
export const log = createLogger()

import { createLogger } from '#shared/logger.ts'

/** The window's own log, in the browser's console. */
export const log = createLogger()

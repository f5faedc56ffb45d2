export type { Logger } from '#shared/logger.ts'
export { log } from './log.ts'

export { createLogger, log, type Logger } from './logger.ts'

export { mcpController } from './controller.ts'

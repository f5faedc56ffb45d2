export { issueController } from './controller.ts'

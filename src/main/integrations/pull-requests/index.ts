export { pullRequestController } from './controller.ts'

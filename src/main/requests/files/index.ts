export { filesController } from './controller.ts'

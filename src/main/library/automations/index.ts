export { automationsController } from './controller.ts'

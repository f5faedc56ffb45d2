export { taskController } from './controller.ts'
export { terminalsController } from './terminals-controller.ts'

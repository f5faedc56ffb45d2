export { conversationController } from './conversation-controller.ts'
export { taskController } from './task-controller.ts'
export { terminalsController } from './terminals-controller.ts'

export { skillsController } from './controller.ts'

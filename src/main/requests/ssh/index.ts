export { sshController } from './controller.ts'

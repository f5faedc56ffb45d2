export { ptyController } from './controller.ts'

export { confirmQuit } from './confirm-quit.ts'

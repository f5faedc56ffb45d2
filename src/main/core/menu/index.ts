export { setupApplicationMenu } from './menu.ts'

export { promptLibraryController } from './controller.ts'

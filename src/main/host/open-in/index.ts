export { appController } from './app-controller.ts'
export { appService } from './app-service.ts'

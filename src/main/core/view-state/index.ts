export { viewStateController } from './controller.ts'
export { viewStateService } from './view-state-service.ts'

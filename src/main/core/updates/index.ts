export { updateController } from './controller.ts'
export { updateService } from './update-service.ts'

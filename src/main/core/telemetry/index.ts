export { telemetryController } from './controller.ts'
export { telemetryService } from './telemetry-service.ts'

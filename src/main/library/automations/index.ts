export { automationsController } from './controller.ts'
export { registerHost } from './hosts.ts'
export { localAutomationRunner } from './local-automation-runner.ts'
export { webhookTriggerService } from './webhook-trigger-service.ts'

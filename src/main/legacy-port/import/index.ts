export { initializeLegacyPort, legacyPortController } from './controller.ts'

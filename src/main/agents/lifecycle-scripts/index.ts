export { LifecycleScriptService } from './lifecycle-script-service.ts'

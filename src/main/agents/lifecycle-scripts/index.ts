export { type LifecycleScript, LifecycleScriptService } from './lifecycle-script-service.ts'

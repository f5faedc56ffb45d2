export { LifecycleScriptStore } from './lifecycle-script-store.ts'
export { LifecycleScriptsStore } from './lifecycle-scripts-store.ts'

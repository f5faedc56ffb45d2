export { HookConfigWriter } from './hook-config-writer.ts'
export { openCodeVariables } from './opencode-variables.ts'

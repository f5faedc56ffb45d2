export { HookConfigWriter } from './hook-config-writer.ts'

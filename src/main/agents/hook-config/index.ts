export { HookConfigWriter, type WriteOwnFiles } from './hook-config-writer.ts'

export { HookConfigWriter, type WriteOwnFiles } from './hook-config-writer.ts'
export { resolveCommandPath } from './resolve-command-path.ts'

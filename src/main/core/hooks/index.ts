export { HookCore } from './hook-core.ts'

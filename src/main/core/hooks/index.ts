export { HookBus } from './hook-bus.ts'
export { HookCore } from './hook-core.ts'

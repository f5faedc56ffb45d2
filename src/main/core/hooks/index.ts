export { HookBus } from './hook-bus.ts'

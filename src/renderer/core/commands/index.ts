export { commandRegistry, type Command, type CommandProvider, type CommandScope } from './command-registry.ts'

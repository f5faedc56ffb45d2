export { commandRegistry, type Command, type CommandProvider } from './command-registry.ts'

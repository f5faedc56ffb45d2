export { setupCommands } from './app-commands.ts'

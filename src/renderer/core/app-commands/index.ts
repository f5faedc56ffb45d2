export { currentProjectId, setupCommands } from './app-commands.ts'

export { createTaskCommandProvider } from './task-commands.ts'
export { useTabShortcuts } from './use-tab-shortcuts.ts'

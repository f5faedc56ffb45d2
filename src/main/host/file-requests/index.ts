export { filesController } from './controller.ts'
export { endWatching } from './watch-registry.ts'
export { setWorkspaceLookup, workspaces, type WorkspaceLookup } from './workspaces.ts'

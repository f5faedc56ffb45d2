export { filesController } from './controller.ts'
export { setWorkspaceLookup, type WorkspaceLookup } from './workspaces.ts'

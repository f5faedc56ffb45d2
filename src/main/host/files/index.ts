export { filesController } from './controller.ts'
export { setWorkspaceLookup, workspaces, type WorkspaceLookup } from './workspaces.ts'

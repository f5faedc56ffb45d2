import { ProjectManager } from './project-manager.ts'

export { type ProjectEvents, projectEvents } from './project-events.ts'
export type { ProjectManager } from './project-manager.ts'
export type { ProjectProvider } from './project-provider.ts'

export const projectManager = new ProjectManager()

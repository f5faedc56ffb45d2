import type { Project } from '#shared/projects.ts'

import { HookBus } from '../../core/hooks/index.ts'

export interface ProjectEvents {
  'project:created': (project: Project) => unknown
  'project:updated': (project: Project) => unknown
  /** The last moment at which the project's rows are there. They stay until all listeners are done. */
  'project:deleting': (projectId: string) => unknown
  'project:deleted': (projectId: string) => unknown
}

export const projectEvents = new HookBus<ProjectEvents>('ProjectEvents')

import type { Project } from '#shared/projects.ts'

import { HookBus } from '../../core/hooks/index.ts'

export interface ProjectEvents {
  'project:created': (project: Project) => unknown
  'project:updated': (project: Project) => unknown
  /** The project's rows still exist, and are deleted only after all listeners are done. */
  'project:deleting': (projectId: string) => unknown
  'project:deleted': (projectId: string) => unknown
}

export const projectEvents = new HookBus<ProjectEvents>('ProjectEvents')

import type { Project } from '../../../shared/projects.ts'
import { HookBus } from '../../core/hooks/index.ts'

export interface ProjectEvents {
  'project:created': (project: Project) => void
  'project:deleted': (projectId: string) => void
}

export const projectEvents = new HookBus<ProjectEvents>('ProjectEvents')
